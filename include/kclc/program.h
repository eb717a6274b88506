/*===- program.h - What a runtime reads of a linked program ------*- C -*-===*\
 *
 * An executable handle holds one _cl_compiler_program. A runtime reads the
 * records by layout: field order, sizes and offsets are a binary interface
 * (little-endian, 64-bit pointers) and must never change.
 *
 * The program owns every array and string below it; they live until its handle
 * is freed. Unless said otherwise a register field holds
 *   0 to 191     component c of general register n, as 4 * n + c
 *   192 to 223   a uniform register
 *   from 0       a 32-bit component of constant memory, where the field's
 *                comment says "constant"
 * and CL_COMPILER_NO_REGISTER where the program does not use the value.
 *
 * An address takes one constant, or two in a program for 64-bit pointers
 * (target_attributes is odd), of which the first holds the low word. Three
 * sizes, offsets or ids, one for each dimension, take three components.
 *
 * To start a kernel, a runtime
 *   - loads the code, and begins at the kernel's entry_offset;
 *   - writes literals32 to the constants from literal_base_reg on;
 *   - copies constantAgg and global_vars to memory, and writes their addresses;
 *   - gives each sampler literal its slot;
 *   - writes the arguments in ascending order of their reg: a vector of three
 *     has the size of four, and the next argument may begin inside it;
 *   - writes what else _cl_compiler_ddl_data and the kernel have registers for;
 *   - grants each work-item stack_size bytes of private memory, and each
 *     work-group the local memory of the kernel and of its arguments.
 *
\*===----------------------------------------------------------------------===*/

#ifndef KCLC_PROGRAM_H
#define KCLC_PROGRAM_H

#include <stdint.h>

#define CL_COMPILER_NO_REGISTER 0xFFFFFFFFu

/* --- What does not depend on the device ---------------------------------- */

/* _cl_compiler_kernel_arg_dil::address_qualifier */
enum {
  CL_COMPILER_ADDRESS_PRIVATE = 1,
  CL_COMPILER_ADDRESS_LOCAL = 2,
  CL_COMPILER_ADDRESS_GLOBAL = 3,
  CL_COMPILER_ADDRESS_CONSTANT = 4
};

/* _cl_compiler_kernel_arg_dil::access_qualifier; 0 for none */
enum {
  CL_COMPILER_ACCESS_READ_ONLY = 1,
  CL_COMPILER_ACCESS_WRITE_ONLY = 2,
  CL_COMPILER_ACCESS_READ_WRITE = 3
};

/* _cl_compiler_kernel_arg_dil::type */
enum {
  CL_COMPILER_ARG_PRIMITIVE = 1,
  CL_COMPILER_ARG_POINTER = 2,
  CL_COMPILER_ARG_IMAGE = 3,
  CL_COMPILER_ARG_SAMPLER = 4,
  CL_COMPILER_ARG_PIPE = 5,
  CL_COMPILER_ARG_BOX_SIZE = 6,
  CL_COMPILER_ARG_WEIGHT_IMAGE = 7,
  CL_COMPILER_ARG_BVH_IMAGE = 8,
  CL_COMPILER_ARG_QUEUE = 9,
  CL_COMPILER_ARG_TENSOR = 10,
  CL_COMPILER_ARG_ACCL_TENSOR = 11
};

/* _cl_compiler_kernel_arg_dil::type_qualifier, a sum */
enum {
  CL_COMPILER_QUALIFIER_CONST = 1,
  CL_COMPILER_QUALIFIER_RESTRICT = 2,
  CL_COMPILER_QUALIFIER_VOLATILE = 4,
  CL_COMPILER_QUALIFIER_PIPE = 8
};

struct _cl_compiler_kernel_arg_dil {
  uint32_t address_qualifier; /* 0 for none */
  uint32_t access_qualifier;
  uint32_t type;
  uint32_t type_qualifier;
  const char *type_name;   /* null when not known */
  uint32_t type_name_size; /* sizes of names include the terminator */
  uint32_t size;           /* bytes */
  const char *name;
  uint32_t name_size;
  uint8_t reserved[68];
};

/* How the kernel of a script is started; the compiler makes no such records.
   Arguments are given by their index: num_args or more for none. */
enum {
  CL_COMPILER_SCRIPT_UNSAFE_WRITE = 1,
  CL_COMPILER_SCRIPT_OUTSIDE_ACCESS = 2 /* to global memory */
};

struct _cl_compiler_rs_kernel_info {
  uint32_t reserved;
  uint32_t num_inputs;
  uint32_t first_input; /* those of the next inputs are 3, 6 ... behind */
  uint32_t first_input_stride;
  uint32_t first_input_element_size;
  uint32_t output;
  uint32_t output_stride;
  uint32_t output_element_size;
  uint32_t user_data;
  uint32_t random_seed;
  uint32_t z_offset;
  uint32_t flags;
  int32_t parent_kernel; /* negative for none */
  uint32_t expansion_size;
};

struct _cl_compiler_kernel_dil {
  const char *name;
  uint32_t name_size;
  uint32_t num_args;
  uint32_t reqd_work_group_size[3]; /* zeros when not given */
  struct _cl_compiler_kernel_arg_dil *args;
  struct _cl_compiler_rs_kernel_info *rs_kernel_info; /* or null */
  uint32_t reserved0;
  const char *attributes; /* source text of the kernel's hints, or null */
  uint32_t num_rs_global_words;
  uint32_t *rs_global_words; /* a bit for each global that it uses, or null */
  uint8_t reserved3[64];
};

/* --- What depends on the device ------------------------------------------ */

/* precision_hint, of the program and of each kernel */
enum {
  CL_COMPILER_PRECISION_HALF = 1,
  CL_COMPILER_PRECISION_FULL = 2,
  CL_COMPILER_PRECISION_SINGLE_FIBER = 3
};

/* _cl_compiler_kernel_arg_ddl::pass_by */
enum {
  CL_COMPILER_PASS_BY_VALUE = 0,
  CL_COMPILER_PASS_BY_REFERENCE = 1,
  CL_COMPILER_PASS_BY_BOTH = 2
};

/* _cl_compiler_ddl_data::hw_workarounds */
enum {
  CL_COMPILER_USES_ADDRESS_REGISTER = 1 << 0,
  CL_COMPILER_USES_CALLS = 1 << 1,
  CL_COMPILER_USES_LOCAL_ATOMICS = 1 << 2,
  CL_COMPILER_DISABLE_INSTRUCTION_PRELOAD = 1 << 3
};

/* _cl_compiler_ddl_data::program_attributes */
enum {
  CL_COMPILER_PER_KERNEL_LAYOUT = 1 << 1,
  CL_COMPILER_BINDLESS_MODE = 1 << 2
};

/* _cl_compiler_kernel_ddl::attributes */
enum {
  CL_COMPILER_KERNEL_HAS_BARRIER = 1 << 0,
  CL_COMPILER_KERNEL_WRITES_IMAGE = 1 << 1,
  CL_COMPILER_KERNEL_ALIGNED_PRIVATE = 1 << 2,
  CL_COMPILER_KERNEL_LIMIT_1K_GROUP = 1 << 3,
  /* Full register component k is half components 2k (low) and 2k + 1. */
  CL_COMPILER_KERNEL_SINGLE_POOL = 1 << 4,
  CL_COMPILER_KERNEL_8K_CONSTANTS = 1 << 5,
  CL_COMPILER_KERNEL_LOCAL_CMPXCHG = 1 << 6,
  CL_COMPILER_KERNEL_WAVE_MATRIX = 1 << 7,
  CL_COMPILER_KERNEL_NO_SUBGROUP_IFP = 1 << 8,
  CL_COMPILER_KERNEL_HAS_ATOMIC = 1 << 9,
  CL_COMPILER_KERNEL_PROMOTED_POINTER = 1 << 10,
  CL_COMPILER_KERNEL_SPML = 1 << 11,
  CL_COMPILER_KERNEL_EARLY_PREAMBLE = 1 << 12,
  CL_COMPILER_KERNEL_COPY_ACROSS_WAVE = 1 << 13
};

/* _cl_compiler_kernel_ddl::cl2_features */
enum {
  CL_COMPILER_CL2_ATOMIC_LOCK = 1 << 0,
  CL_COMPILER_CL2_GENERIC_ADDRESS = 1 << 1,
  CL_COMPILER_CL2_SUBGROUPS = 1 << 2,
  CL_COMPILER_CL2_UNIFORM_NDRANGE = 1 << 3,
  CL_COMPILER_CL2_PIPES = 1 << 4,
  CL_COMPILER_CL2_ENQUEUE_PARENT = 1 << 5,
  CL_COMPILER_CL2_ENQUEUE_CHILD = 1 << 6,
  CL_COMPILER_CL2_INTERNAL_LOCAL = 1 << 7
};

/* A __constant argument whose data the runtime copies into constant memory. */
struct _cl_compiler_runtime_consts {
  uint32_t count;
  uint32_t first_reg; /* constant */
};

/* What the runtime writes for an argument:
 *   value    its bytes, from the constant reg on; with pass_by 1, as structures
 *            have it, the address of a copy in memory
 *   pointer  the address; to local memory one word, the place in it. The first
 *            4096 bytes there are not the program's. Behind them lie those of
 *            the kernel itself, local_memory_size, then those of the arguments,
 *            each from a multiple of 128 on, the alignment of long16
 *   pipe     four words: the packets that it holds; that number rounded up to a
 *            power of two; and the address, always two words, of 16 bytes with
 *            room for so many packets behind them, all zeros at first
 *   queue    its number, 16 bits; 0 is the default queue
 *   image    no constant, but its descriptor in slot reg: of the textures if it
 *            is read_only, else of the writable images
 *   sampler  its descriptor in slot reg of the samplers
 * The slots of each of these three tables count from 0. Programs with
 * CL_COMPILER_BINDLESS_MODE have one table instead: samplers, literals too,
 * then textures, then writable images. */
struct _cl_compiler_kernel_arg_ddl {
  uint32_t reg; /* constant or slot */
  uint32_t pass_by;
  uint32_t sampler_const_reg;
  /* Not null: the buffer's first words are copied to constants, too. With
     pass_by 0 the kernel has no other use for it, and reg means nothing. */
  struct _cl_compiler_runtime_consts *runtime_consts;
  uint32_t reserved0;
  uint32_t aux_reg; /* images and samplers only; no instruction reads it */
  /* 1: the buffer is also bound to the slot that follows, of the constant
     buffers. */
  uint32_t arg_attributes;
  uint32_t subgroup_uniform_slot;
  uint32_t tensor_height_const_reg; /* tensors only: their height */
  /* Not 0: the kernel reads the buffer as a texture, which doesn't show what
     the launch writes. Start the kernel called NAME$fallback instead where the
     same buffer is another argument. Its address is not written. */
  uint32_t promote_pointer_to_buffer;
  uint32_t texture_slot_for_promoted_buffer;
  uint32_t channel_order_for_promoted_buffer; /* 0 R, 1 RG, 2 RGBA */
  /* 0 to 2 signed integers of 8, 16, 32 bits; 3 to 5 unsigned; 6, 7 floats */
  uint32_t channel_data_type_for_promoted_buffer;
  uint8_t reserved1[44];
};

/* A sampler that the program defines itself. */
struct _cl_compiler_sampler_literal {
  uint32_t id; /* its slot */
  /* Bits 0 to 2: outside of the image 0 anything, 1 the border colour, 2 the
   *              edge, 3 the image again, 4 the image mirrored
   * bit 3:       coordinates from 0 to 1
   * bits 4, 5:   0 nearest, 1 linear, 2 anisotropic, 3 bicubic
   * bits 6, 7:   between levels 0 nearest, 1 linear */
  uint32_t descriptor;
  uint32_t reserved[2];
};

/* _cl_compiler_global_access::kind */
enum {
  CL_COMPILER_GLOBAL_BY_VALUE = 0,
  CL_COMPILER_GLOBAL_BY_REFERENCE = 25,
  CL_COMPILER_GLOBAL_TO_ALLOCATION = 26
};

struct _cl_compiler_global_access {
  uint32_t variable; /* index into global_vars */
  uint32_t kind;
};

struct _cl_compiler_kernel_ddl {
  uint32_t entry_offset; /* bytes into the program's code */
  /* Bytes up to the next kernel's entry. Only with
     CL_COMPILER_PER_KERNEL_LAYOUT are the functions that the kernel calls among
     them. */
  uint32_t code_size;
  uint32_t num_full_regs; /* registers of four 32-bit components */
  uint32_t num_half_regs; /* registers of four 16-bit components */
  uint32_t stack_size;    /* bytes per work-item */
  uint32_t max_flow_control_depth;
  uint32_t local_memory_size; /* bytes, without those of arguments */
  uint32_t num_args;
  struct _cl_compiler_kernel_arg_ddl *args;
  uint32_t num_sampler_literals;
  struct _cl_compiler_sampler_literal *sampler_literals;
  uint32_t debugger_state_size;
  uint32_t precision_hint;
  uint32_t atomic_opt_shift_reg;    /* constant: log2 of the wave size */
  uint32_t wave_size_minus_one_reg; /* constant */
  uint32_t resume_counter_limit;
  uint32_t attributes;
  uint32_t cl2_features;
  uint32_t reserved0;
  uint32_t num_global_accesses;
  struct _cl_compiler_global_access *global_accesses;
  uint32_t max_concurrent_subgroups;
  uint32_t per_wave_const_size; /* bytes */
  uint32_t workgroup_rasterization;
  uint32_t wave_pair_mode;
  uint32_t shader_hysteresis_hint;       /* read when wave_pair_mode is 0 */
  uint32_t local_kernel_dim;             /* 0 three, 1 one, 2 two dimensions */
  uint32_t workitem_rasterization_order; /* 0 linear, 1 tiled */
  uint32_t hw_code_crc;
  uint32_t constant_ram_mode;
  uint32_t per_work_item_lm_size;
  uint32_t num_full_regs_1x32;
  uint8_t reserved1[20];
};

/* Constant data that the runtime copies into global memory; the address goes
 * to the constant reg. */
struct _cl_compiler_const_aggregate {
  uint32_t num_words;
  uint32_t *words;
  uint32_t reg;
};

/* The pointer at init_location becomes the address of base_variable + offset.
 * It has 8 bytes with CL_COMPILER_TARGET_64, else 4. */
struct _cl_compiler_global_var_fixup {
  uint32_t base_variable;
  uint32_t offset;
  uint32_t init_location; /* bytes from the variable's start */
};

/* A variable at program scope: keeps its value from one kernel to the next, at
 * a multiple of 128 at least. */
struct _cl_compiler_global_var {
  uint32_t reg; /* constant, for its address */
  uint32_t num_elements;
  uint32_t src_size; /* bytes */
  uint32_t dst_size;
  uint32_t *init_values; /* null for zeros */
  uint32_t num_fixups;
  struct _cl_compiler_global_var_fixup *fixups;
  const char *name;
};

struct _cl_compiler_global_vars {
  uint32_t count;
  struct _cl_compiler_global_var **vars;
};

/* Kernels that start others (the three kek_ registers) do so through memory
 * that the runtime reads when they have ended. Each of the three pieces begins
 * with two words, how much fits and how much is in use, and has its entries
 * from the fifth word on.
 *
 *   commands   counted in words: see below
 *   events     two words each: the status and the number of references
 *   profiling  four words each: an event, what is asked, and the address where
 *              the program wants the answer: two numbers of 64 bits, the
 *              nanoseconds from the start of the event's command to its end,
 *              and to the end of all that it has started
 *
 * Programs can read the answers for complete events themselves where the
 * runtime keeps them, four words for each event, written before its status. The
 * third word of the events then tells where the first answer is, in words from
 * the start of that piece, and the fourth is the third with all bits inverted.
 * With any other words there, programs ask by entries alone.
 *
 * A command:
 *   0       words of the command; written last
 *   1       the kernel's number in the program, or -1 for a marker
 *   2       the queue; the flags in the upper half
 *   3       the event that shows its progress; in the upper half, how many
 *           events it waits for
 *   4 - 13  the range as in an ndrange_t: dimensions, global sizes, offsets and
 *           local sizes
 *   14, 15  the number and the bytes of its arguments
 *   16 ...  the events it waits for, a word each; the arguments, each after a
 *           word with its size. Programs with CL_COMPILER_BINDLESS_MODE have
 *           samplers first, then images that are only read, then other images.
 *           Images and samplers are given by their slots in the kernel that the
 *           host has started, pipes by their four words, local memory by its
 *           size behind all others
 *
 * Queues and events are numbers below 0xffff, which is none. */

/* The pairs of "combined" and "divided" values differ only when the runtime
 * splits one range into several dispatches: combined is the whole range. */
struct _cl_compiler_ddl_data {
  uint32_t code_size; /* bytes */
  uint8_t *code;
  uint32_t debug_info_size;
  uint8_t *debug_info;
  uint32_t combined_global_size_reg;   /* constant */
  uint32_t divided_global_size_reg;    /* constant */
  uint32_t combined_global_offset_reg; /* constant */
  uint32_t divided_global_offset_reg;  /* constant */
  uint32_t local_size_reg; /* uniform: of this group, which may be a smaller one
                              at the range's end */
  uint32_t local_id_reg;   /* general */
  uint32_t combined_num_groups_reg; /* constant */
  uint32_t divided_num_groups_reg;  /* constant */
  uint32_t group_id_offset_reg;  /* constant: of the dispatch's first group */
  uint32_t divided_group_id_reg; /* uniform: counts in the dispatch */
  uint32_t local_offset_reg;     /* uniform: global id of the group's first
                                    work-item */
  uint32_t precision_hint;
  uint32_t literal_base_reg; /* constant */
  uint32_t num_literal_regs;
  uint32_t *literals32;
  uint32_t constant_footprint; /* 32-bit constants the program may use */
  uint32_t num_const_aggregates;
  struct _cl_compiler_const_aggregate *constantAgg;
  uint32_t num_kernels;
  struct _cl_compiler_kernel_ddl *kernels;
  uint32_t hw_workarounds;
  /* Constant, as all that follow: the address of the buffer that
     cl_compiler_interpret_printf_buffer reads. */
  uint32_t printf_buffer_device_reg;
  uint32_t feature_value94;
  uint32_t work_dimension_reg; /* 1 to 3 */
  /* Addresses of two locks of the device: a word each, 0 while it is free. */
  uint32_t device_ex_lock_const_reg;
  uint32_t device_atomic_lock_const_reg;
  uint32_t reserved0;
  /* Where generic pointers find private memory, which is stack_size bytes long,
     and local memory from its very start: addresses that no buffer has. */
  uint32_t private_mem_base_const_reg;
  uint32_t private_mem_end_const_reg;
  uint32_t local_mem_base_const_reg;
  uint32_t local_mem_end_const_reg;
  uint32_t kek_command_queue_reg;
  uint32_t kek_event_queue_reg;
  uint32_t kek_event_profiling_buffer_reg;
  struct _cl_compiler_global_vars *global_vars; /* or null */
  uint32_t program_attributes;
  uint32_t enqueued_local_size_reg; /* as the launch gives it */
  /* Address of 36864 bytes for each shader processor, in which chips with
     little local memory have it. */
  uint32_t fake_local_mem_base_const_reg;
  uint32_t local_linear_id_reg; /* general */
  uint32_t obj_format_version;
  uint32_t uche_trap_base_reg; /* address of the device's 64-bit clock */
};

/* --- The program --------------------------------------------------------- */

/* The device object: what is stored and loaded back. */
struct clcifOBJBufType {
  const char *data;
  uint32_t size;
};

/* The tables of a script: eight bytes, of which the last four are the number of
   entries, which begin with their own sizes. */
struct _cl_compiler_rs_globals {
  const uint8_t *globals;
  const uint8_t *functions;
};

struct _cl_compiler_program {
  uint32_t num_kernels;
  struct _cl_compiler_kernel_dil *kernels;
  uint32_t error_code; /* not 0: only the build log is set */
  const char *build_log;
  uint32_t build_log_size; /* with the terminator */
  uint8_t *printf_buffer_metadata;
  struct _cl_compiler_rs_globals *rs_globals; /* or null */
  uint32_t obj_kind_marker;
  uint32_t printf_buffer_metadata_size;
  uint64_t target;
  uint32_t target_attributes;
  struct clcifOBJBufType *obj_buffer;
  struct _cl_compiler_ddl_data *ddl_data;
};

#endif /* KCLC_PROGRAM_H */
