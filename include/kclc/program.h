/*===- program.h - Records of a linked program for runtimes ------*- C -*-===*\
 *
 * An executable handle contains a _cl_compiler_program. The layout of these
 * records is a binary interface (little-endian, 64-bit pointers): the order,
 * sizes and offsets of fields must never change. cl_compiler.h declares the
 * functions, and the target attributes that some comments name.
 *
 * The program owns all arrays and strings that it points to. They are freed
 * with its handle. Both arrays of kernels have the same order.
 *
 * Fields for registers contain
 *   0 to 191     component c of general register n, as 4 * n + c
 *   192 to 223   a uniform register
 *   from 0       a constant register of 32 bits, if the comment of the field
 *                says "constant"
 * or CL_COMPILER_NO_REGISTER for none. Write all registers before each launch:
 * no field tells which values a kernel reads.
 *
 * An address occupies one constant register. In programs for 64-bit pointers
 * (target_attributes is odd) it occupies two, the low word first. Sizes,
 * offsets and IDs with three dimensions occupy three registers. Dimensions that
 * an ND-range doesn't have get size 1, one group, and offset and ID 0.
 *
 * Pointers in memory are as wide as those of the application. With
 * CL_COMPILER_TARGET_64_APP_32, addresses occupy two registers, but four bytes
 * in memory: all have to be below 4 GB. With CL_COMPILER_TARGET_32_APP_64,
 * kernels only access the low word of a pointer.
 *
 * To start a kernel, a runtime has to
 *   - load the code, and start at the kernel's entry_offset
 *   - align all memory that it allocates for kernels to at least 128 bytes
 *   - write literals32 to the constant registers from literal_base_reg on
 *   - copy constantAgg and global_vars to memory, once for each program, and
 *     write their addresses
 *   - bind each sampler literal to its slot
 *   - write the arguments in ascending order of reg: a vector of three elements
 *     has the size of four, and the next argument may overlap with the last one
 *   - write the other values that _cl_compiler_ddl_data and the kernel have
 *     registers for
 *   - provide stack_size bytes of private memory for each work-item, and the
 *     local memory of the kernel and its arguments for each work-group
 *   - divide each work-group into waves of consecutive work-items, in the order
 *     of their local linear IDs. Only the last wave can have fewer work-items
 *     than precision_hint specifies
 *
 * A work-group has at most 1024 work-items; max_concurrent_subgroups limits
 * those of kernels with barriers. Global sizes that aren't multiples of the
 * work-group size need a program whose sources are all compiled for OpenCL C
 * 2.0 or later, without -cl-uniform-work-group-size. No field tells the
 * version: the runtime has to remember the options. Only commands of
 * device-side queues can always have such sizes. Global IDs are below 2^32.
 *
 * Applications must not see kernels with CL_COMPILER_CL2_ENQUEUE_CHILD, which
 * only commands of device-side queues start, nor those called NAME$fallback.
 *
\*===----------------------------------------------------------------------===*/

#ifndef KCLC_PROGRAM_H
#define KCLC_PROGRAM_H

#include <stdint.h>

#define CL_COMPILER_NO_REGISTER 0xFFFFFFFFu

/* --- Device-independent records ------------------------------------------ */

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

/* _cl_compiler_kernel_arg_dil::type_qualifier, a bit mask */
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
  const char *type_name;   /* null if unknown */
  uint32_t type_name_size; /* sizes of names include the terminator */
  uint32_t size;           /* bytes of a value; unused for other types */
  const char *name;        /* null for kernels that only commands start */
  uint32_t name_size;
  uint8_t reserved[68];
};

/* How to start the kernel of a script. The compiler creates no such records.
 * Fields for arguments contain an index, or at least num_args for none. */
enum {
  CL_COMPILER_SCRIPT_UNSAFE_WRITE = 1,
  CL_COMPILER_SCRIPT_OUTSIDE_ACCESS = 2 /* to global memory */
};

struct _cl_compiler_rs_kernel_info {
  uint32_t reserved;
  uint32_t num_inputs;
  uint32_t first_input; /* the indexes of the next inputs are 3, 6 ... higher */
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
  uint32_t reqd_work_group_size[3]; /* zeros if not specified */
  struct _cl_compiler_kernel_arg_dil *args;
  struct _cl_compiler_rs_kernel_info *rs_kernel_info; /* or null */
  uint32_t reserved0;
  const char *attributes; /* source text of the kernel's hints, or null */
  uint32_t num_rs_global_words;
  uint32_t *rs_global_words; /* a bit mask of the globals in use, or null */
  uint8_t reserved3[64];
};

/* --- Device-dependent records -------------------------------------------- */

/* precision_hint of a kernel: the number of work-items in its waves. The base
 * size is 32 for k610 to k622, and 64 for all others. The field of the program
 * can be ignored. */
enum {
  CL_COMPILER_PRECISION_HALF = 1,        /* twice the base size */
  CL_COMPILER_PRECISION_FULL = 2,        /* the base size */
  CL_COMPILER_PRECISION_SINGLE_FIBER = 3 /* unused */
};

/* _cl_compiler_kernel_arg_ddl::pass_by; ignore it except for values */
enum {
  CL_COMPILER_PASS_BY_VALUE = 0,
  CL_COMPILER_PASS_BY_REFERENCE = 1,
  CL_COMPILER_PASS_BY_BOTH = 2
};

/* _cl_compiler_ddl_data::hw_workarounds. Flags without a comment, here and
 * below, are information that a runtime doesn't need. */
enum {
  CL_COMPILER_USES_ADDRESS_REGISTER = 1 << 0,
  CL_COMPILER_USES_CALLS = 1 << 1,
  CL_COMPILER_USES_LOCAL_ATOMICS = 1 << 2,
  /* The GPU must not preload the program's instructions. */
  CL_COMPILER_DISABLE_INSTRUCTION_PRELOAD = 1 << 3
};

/* _cl_compiler_ddl_data::program_attributes */
enum {
  /* The code_size bytes from the kernel's entry_offset on contain all functions
     that it calls. */
  CL_COMPILER_PER_KERNEL_LAYOUT = 1 << 1,
  CL_COMPILER_BINDLESS_MODE = 1 << 2 /* see _cl_compiler_kernel_arg_ddl */
};

/* _cl_compiler_kernel_ddl::attributes */
enum {
  CL_COMPILER_KERNEL_HAS_BARRIER = 1 << 0, /* see max_concurrent_subgroups */
  CL_COMPILER_KERNEL_WRITES_IMAGE = 1 << 1,
  /* The private memory of a wave can be interleaved: the first words of all
     work-items, then the second ones. Without this flag, that of each work-item
     has to be contiguous. */
  CL_COMPILER_KERNEL_ALIGNED_PRIVATE = 1 << 2,
  CL_COMPILER_KERNEL_LIMIT_1K_GROUP = 1 << 3,
  /* Full register k contains the half registers 2k (low) and 2k + 1. */
  CL_COMPILER_KERNEL_SINGLE_POOL = 1 << 4,
  /* Needs more than 1024 constant registers, at most 2048. */
  CL_COMPILER_KERNEL_8K_CONSTANTS = 1 << 5,
  CL_COMPILER_KERNEL_LOCAL_CMPXCHG = 1 << 6,
  CL_COMPILER_KERNEL_WAVE_MATRIX = 1 << 7, /* uses matrix instructions */
  CL_COMPILER_KERNEL_NO_SUBGROUP_IFP = 1 << 8,
  CL_COMPILER_KERNEL_HAS_ATOMIC = 1 << 9,
  CL_COMPILER_KERNEL_PROMOTED_POINTER = 1 << 10,
  CL_COMPILER_KERNEL_SPML = 1 << 11, /* at most 512 work-items in a group */
  CL_COMPILER_KERNEL_EARLY_PREAMBLE = 1 << 12, /* never set */
  CL_COMPILER_KERNEL_COPY_ACROSS_WAVE = 1 << 13
};

/* _cl_compiler_kernel_ddl::cl2_features */
enum {
  CL_COMPILER_CL2_ATOMIC_LOCK = 1 << 0,
  CL_COMPILER_CL2_GENERIC_ADDRESS = 1 << 1,
  CL_COMPILER_CL2_SUBGROUPS = 1 << 2,
  CL_COMPILER_CL2_UNIFORM_NDRANGE = 1 << 3, /* -cl-uniform-work-group-size */
  CL_COMPILER_CL2_PIPES = 1 << 4,
  CL_COMPILER_CL2_ENQUEUE_PARENT = 1 << 5, /* enqueues commands */
  CL_COMPILER_CL2_ENQUEUE_CHILD = 1 << 6,  /* only commands start it */
  CL_COMPILER_CL2_INTERNAL_LOCAL = 1 << 7
};

/* A __constant argument whose data the runtime copies to constant registers. */
struct _cl_compiler_runtime_consts {
  uint32_t count;     /* words */
  uint32_t first_reg; /* constant */
};

/* How to pass an argument:
 *   value    write its bytes to the constant registers from reg on; with
 *            pass_by 1, which structures have, the address of a copy in memory.
 *            The other bytes of the last register are undefined. A box size is
 *            a value, too
 *   pointer  write the address. For local memory, this is one word with the
 *            offset from its start. The first 4096 bytes are reserved. After
 *            them are local_memory_size bytes for the kernel, and the memory of
 *            the arguments, each aligned to 128 bytes for long16: at most 32768
 *            bytes without the reserved ones, on all GPUs
 *   pipe     write four words: its capacity in packets; the capacity rounded up
 *            to a power of two; and its address, always two words. The memory
 *            of a pipe is a header of 16 bytes and the rounded number of
 *            packets. Set the header to zeros when the pipe is created; later
 *            it keeps the state of the pipe
 *   queue    write its number to the lower 16 bits; 0 is the default queue
 *   image    bind its descriptor to slot reg of the textures if it is
 *            read_only, else to slot reg of the writable images. This includes
 *            weight images, BVH images and tensors
 *   sampler  bind its descriptor to slot reg of the samplers
 * Each kernel has its own slots, in these three tables and that of the constant
 * buffers. Programs with CL_COMPILER_BINDLESS_MODE have a single table instead
 * of these four, where no two resources of a kernel have the same slot.
 *
 * If a kernel queries the format of an image, its descriptor has to return
 *   data type       the host's number - CL_SNORM_INT8
 *   channel order   0 A, 1 R, 2 Rx, 3 RG, 4 RGx, 5 RA, 6 RGB, 7 RGBx, 8 RGBA,
 *                   9 ARGB, 10 BGRA, 11 INTENSITY, 12 LUMINANCE, 13 ABGR,
 *                   14 DEPTH, 15 sRGB, 16 sRGBx, 17 sRGBA, 18 sBGRA */
struct _cl_compiler_kernel_arg_ddl {
  uint32_t reg; /* constant or slot */
  uint32_t pass_by;
  uint32_t sampler_const_reg; /* unused */
  /* If not null, the kernel doesn't use reg. Instead, copy the first count
     words at the address to the constant registers from first_reg on, after
     earlier commands have written them. If the buffer ends before, also within
     a word, copy the bytes that exist: the others are undefined. */
  struct _cl_compiler_runtime_consts *runtime_consts;
  uint32_t reserved0;
  uint32_t aux_reg; /* unused */
  /* 1: bind the buffer, from the pointer on, to slot subgroup_uniform_slot of
     the constant buffers, too. */
  uint32_t arg_attributes;
  uint32_t subgroup_uniform_slot;
  /* Constant, only for CL_COMPILER_ARG_TENSOR: its height, to be written after
     all arguments. Each tensor has two slots for the same memory. The element
     (x, y, z) is in row y of layer z / 4: in slot reg as texel 4 * x + z % 4,
     in slot reg + 1, whose texels have four values, as value z % 4 of texel x.
     k650 to k662 have no layers: there, the row is y + z / 4 * (height + 3). */
  uint32_t tensor_height_const_reg;
  /* Not 0: the kernel reads the buffer as a texture, like an image1d_buffer_t,
     and doesn't need its address. If texels are single values of 32 bits, the
     descriptor has to permit reads of four consecutive ones. Only happens after
     a link of this process has set the named option -enable-pointer-to-image.
     Start the kernel NAME$fallback instead, which has the same arguments, but
     reads memory,
       - if the buffer may be written while the kernel runs, also through
         another argument or by another kernel
       - if the GPU doesn't support such a texture, because of its size or
         alignment
       - if the pointer isn't the start of its buffer */
  uint32_t promote_pointer_to_buffer;
  uint32_t texture_slot_for_promoted_buffer;
  uint32_t channel_order_for_promoted_buffer; /* 0 R, 1 RG, 2 RGBA */
  /* 0 to 2 signed integers of 8, 16, 32 bits; 3 to 5 unsigned; 6 half, 7 full
     floats */
  uint32_t channel_data_type_for_promoted_buffer;
  uint8_t reserved1[44];
};

/* A sampler that the program defines. */
struct _cl_compiler_sampler_literal {
  uint32_t id; /* its slot */
  /* Bits 0 to 2: addressing mode: 0 none, 1 clamp to border, 2 clamp to edge,
   *              3 repeat, 4 mirrored repeat
   * bit 3:       normalized coordinates
   * bits 4, 5:   filter: 0 nearest, 1 linear, 2 anisotropic, 3 bicubic
   * bits 6, 7:   filter between mip levels: 0 nearest, 1 linear */
  uint32_t descriptor;
  uint32_t reserved[2];
};

/* _cl_compiler_global_access::kind, always BY_REFERENCE */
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
  uint32_t code_size;    /* bytes up to the entry of the next kernel */
  /* Registers that each work-item needs: of four 32-bit components, and of four
     16-bit components. */
  uint32_t num_full_regs;
  uint32_t num_half_regs;
  uint32_t stack_size;             /* bytes per work-item */
  uint32_t max_flow_control_depth; /* of nested calls */
  /* Bytes, without the memory of arguments and the reserved bytes. */
  uint32_t local_memory_size;
  uint32_t num_args;
  struct _cl_compiler_kernel_arg_ddl *args;
  uint32_t num_sampler_literals;
  struct _cl_compiler_sampler_literal *sampler_literals;
  uint32_t debugger_state_size; /* always 0 */
  uint32_t precision_hint;
  uint32_t atomic_opt_shift_reg;    /* constant: log2 of the wave size */
  uint32_t wave_size_minus_one_reg; /* constant */
  uint32_t resume_counter_limit;    /* always 64 */
  uint32_t attributes;
  uint32_t cl2_features;
  uint32_t reserved0;
  /* All variables of the program, whether the kernel uses them or not. */
  uint32_t num_global_accesses;
  struct _cl_compiler_global_access *global_accesses;
  /* The number of waves, whose size precision_hint tells, for which a processor
     has registers; 0 if unknown, in programs of old compilers. With
     CL_COMPILER_KERNEL_HAS_BARRIER, no work-group can have more: the others
     would never start. So CL_KERNEL_WORK_GROUP_SIZE is 1024 (512 with
     CL_COMPILER_KERNEL_SPML), or for kernels with barriers the number of
     work-items in these waves if that is less. */
  uint32_t max_concurrent_subgroups;
  /* Only inline assembly sets these two. */
  uint32_t per_wave_const_size; /* bytes */
  uint32_t workgroup_rasterization;
  /* Hints that may be ignored. */
  uint32_t wave_pair_mode;
  uint32_t shader_hysteresis_hint;
  /* 1 or 2 if the required work-group size has no more dimensions, else 0. */
  uint32_t local_kernel_dim;
  uint32_t workitem_rasterization_order; /* always 0 */
  uint32_t hw_code_crc;                  /* checksum of the code */
  uint32_t constant_ram_mode;            /* always 0 */
  uint32_t per_work_item_lm_size;        /* always 0 */
  uint32_t num_full_regs_1x32;           /* always 0 */
  uint8_t reserved1[20];
};

/* Constant data that the runtime has to copy to global memory. Its address has
 * to be written to the constant register reg. */
struct _cl_compiler_const_aggregate {
  uint32_t num_words;
  uint32_t *words;
  uint32_t reg;
};

/* A relocation: the runtime has to set the pointer at init_location to the
 * address of base_variable plus offset: 8 bytes with CL_COMPILER_TARGET_64,
 * else only the low 4. */
struct _cl_compiler_global_var_fixup {
  uint32_t base_variable; /* index into global_vars */
  uint32_t offset;
  uint32_t init_location; /* offset in the variable in bytes */
};

/* A variable at program scope, which keeps its value between launches. */
struct _cl_compiler_global_var {
  uint32_t reg;          /* constant, for its address */
  uint32_t num_elements; /* always 1 */
  uint32_t src_size;     /* bytes, a multiple of 4 */
  uint32_t dst_size;     /* always 0 */
  uint32_t *init_values; /* null for zeros */
  uint32_t num_fixups;
  struct _cl_compiler_global_var_fixup *fixups;
  const char *name;
};

struct _cl_compiler_global_vars {
  uint32_t count;
  struct _cl_compiler_global_var **vars;
};

/* Device-side queues
 *
 * Kernels of programs for OpenCL C 2.0 or later write to three buffers, whose
 * addresses are in the kek_ registers. Only those with
 * CL_COMPILER_CL2_ENQUEUE_PARENT enqueue commands, but others may use events.
 * Each buffer begins with a header of four words: its capacity, and the number
 * of entries in use, at first 0. Neither includes the header. The other words
 * are only used for events. The entries follow, and are undefined at first. If
 * a buffer is full, the function in the kernel fails.
 *
 *   commands   both numbers count words; see below
 *   events     at most 65535, of two words each: the status, and a reference
 *              count that the runtime can ignore. The status is 3 first, or 2
 *              for events that kernels complete; 0 if the event is complete,
 *              and negative after an error
 *   profiling  queries of profiling information, four words each: an event, 0,
 *              and the address for the result, always two words. The result is
 *              two 64-bit numbers: the nanoseconds from the command's start to
 *              its end, and to the end of all commands that it has enqueued
 *
 * An event is identified by the index of its entry, and a queue by the number
 * that the runtime has passed as an argument. 0xffff means none.
 *
 * When a kernel has ended, the runtime starts each of its commands as soon as
 * the events in its wait list are complete. When a command and all commands
 * that it has enqueued are complete, the runtime stores the results for its
 * event, and then the status. This is an error if the command can't be started,
 * or waits for an event with an error.
 *
 * If no command runs, and none of the waiting ones can start, only the host
 * could complete their events: end these commands with an error.
 *
 * Commands and queries can then be removed: the runtime copies them, and sets
 * the number in use to 0. Events have to remain until the kernel that the host
 * has started and all commands that follow from it are complete; these kernels
 * need the same buffer of events. Kernels that run at the same time need
 * separate buffers of commands.
 *
 * The runtime also stores the results in the buffer of events, four words for
 * each event, where kernels can read them at once. The third word of the buffer
 * is the distance from its start to the first result in words, and the fourth
 * word is the bitwise complement of the third. With other values there, kernels
 * only write queries, and get the results of complete events late.
 *
 * A command:
 *   0       its size in words
 *   1       index of the kernel in the program, or -1 for a marker: it starts
 *           nothing, and has no meaningful words 4 to 15, nor arguments
 *   2       the queue. Ignore the upper half: it is only 0 if the command may
 *           also start before the kernel has ended
 *   3       its event; in the upper half, the number of events in the wait list
 *   4 - 13  number of dimensions, global sizes, offsets and local sizes of the
 *           ND-range. No size is 0, but they may exceed the device's limits
 *   14      number of arguments, including the sizes of local memory
 *   15      size of all arguments in bytes, including the words before them
 *   16 ...  the wait list, a word for each event; then the arguments without
 *           padding, each after a word with its size
 *
 * Arguments are in the order of the kernel's. With CL_COMPILER_BINDLESS_MODE,
 * samplers are first, then read-only images, then other images, then the rest.
 * They are passed like those of the host, with these differences:
 *   pointer  its address has 8 bytes with CL_COMPILER_TARGET_64, else 4. This
 *            includes events, whose type is a private pointer
 *   local    its word is undefined. After all arguments, there is another one
 *            for each local pointer, with the size of its memory
 *   value    with pass_by 1, the command contains a structure, not its address
 *   image    the slot that its descriptor has in the kernel which the host has
 *            started, also for commands of commands. Bind it to slot reg
 *   sampler  the same, also if it is a sampler literal of that kernel */

/* If the runtime splits an ND-range into several dispatches, "combined" values
 * are those of the ND-range, and "divided" values those of the dispatch. */
struct _cl_compiler_ddl_data {
  uint32_t code_size; /* bytes */
  uint8_t *code;
  uint32_t debug_info_size;            /* always 0 */
  uint8_t *debug_info;                 /* always null */
  uint32_t combined_global_size_reg;   /* constant */
  uint32_t divided_global_size_reg;    /* unused */
  uint32_t combined_global_offset_reg; /* constant */
  uint32_t divided_global_offset_reg;  /* unused */
  uint32_t local_size_reg; /* uniform: size of this work-group, which can be
                              smaller at the end of the ND-range */
  uint32_t local_id_reg;   /* general, always three dimensions */
  uint32_t combined_num_groups_reg; /* constant */
  uint32_t divided_num_groups_reg;  /* unused */
  uint32_t group_id_offset_reg; /* constant: ID of the dispatch's first group */
  uint32_t divided_group_id_reg; /* uniform: relative to that */
  uint32_t local_offset_reg;     /* uniform: global ID of the first work-item of
                                    the group */
  uint32_t precision_hint;
  uint32_t literal_base_reg; /* constant */
  uint32_t num_literal_regs;
  uint32_t *literals32;
  /* Number of constant registers in use. The fourth word of a vector of three
     can be after them. */
  uint32_t constant_footprint;
  uint32_t num_const_aggregates;
  struct _cl_compiler_const_aggregate *constantAgg;
  uint32_t num_kernels;
  struct _cl_compiler_kernel_ddl *kernels;
  uint32_t hw_workarounds;
  /* The following registers are constant registers, unless noted otherwise.
     Address of the buffer for cl_compiler_interpret_printf_buffer, or 0: then
     printf fails. */
  uint32_t printf_buffer_device_reg;
  uint32_t feature_value94;          /* always 4 */
  uint32_t work_dimension_reg;       /* 1 to 3 */
  uint32_t device_ex_lock_const_reg; /* unused */
  /* Address of a lock that all programs of the device share: a word, 0 if it is
     free. Kernels can read all of the aligned 512 bytes around it. */
  uint32_t device_atomic_lock_const_reg;
  uint32_t reserved0;
  /* Ranges of generic addresses, which the device has to translate: for private
     memory, with at least stack_size bytes, and for local memory, including its
     reserved bytes. "base" is the first address, a multiple of 128, and "end"
     the address after the last byte. No buffer may begin at the end, or overlap
     with the ranges. They must not contain a multiple of 4 GB; with 32-bit
     addresses, they must not end at 4 GB either: "end" would be 0. */
  uint32_t private_mem_base_const_reg;
  uint32_t private_mem_end_const_reg;
  uint32_t local_mem_base_const_reg;
  uint32_t local_mem_end_const_reg;
  uint32_t kek_command_queue_reg;
  uint32_t kek_event_queue_reg;
  uint32_t kek_event_profiling_buffer_reg;
  struct _cl_compiler_global_vars *global_vars; /* or null */
  uint32_t program_attributes;
  uint32_t enqueued_local_size_reg; /* work-group size of the launch */
  /* Other GPUs than k610 to k642 ignore this: address of a buffer with 36864
     bytes for each shader processor, in the order of their IDs. If one kernel
     of a program has
       - a pointer argument that is neither global nor constant, or
       - a local_memory_size of more than 16384 (k610 to k622) or 24576,
     then all its kernels can use this buffer instead of local memory. They may
     also use both: provide the local memory, too, as far as the GPU has it. A
     processor must not execute two work-groups of such programs at the same
     time. No other buffer may begin at the end of this one. */
  uint32_t fake_local_mem_base_const_reg;
  uint32_t local_linear_id_reg; /* general */
  uint32_t obj_format_version;  /* of the program's obj_buffer */
  uint32_t uche_trap_base_reg;  /* address of the device's 64-bit clock */
};

/* --- The program --------------------------------------------------------- */

/* The device object, which can be stored and loaded. */
struct clcifOBJBufType {
  const char *data;
  uint32_t size;
};

/* Tables of a script. They begin with eight bytes, of which the last four are
 * the number of entries. Each entry begins with its size. */
struct _cl_compiler_rs_globals {
  const uint8_t *globals;
  const uint8_t *functions;
};

struct _cl_compiler_program {
  uint32_t num_kernels;
  struct _cl_compiler_kernel_dil *kernels;
  uint32_t error_code; /* if not 0, only the build log is set */
  const char *build_log;
  uint32_t build_log_size; /* including the terminator */
  uint8_t *printf_buffer_metadata;
  struct _cl_compiler_rs_globals *rs_globals; /* or null */
  uint32_t obj_kind_marker;
  uint32_t printf_buffer_metadata_size;
  uint64_t target; /* a cl_compiler_target */
  uint32_t target_attributes;
  struct clcifOBJBufType *obj_buffer;
  struct _cl_compiler_ddl_data *ddl_data;
};

#endif /* KCLC_PROGRAM_H */
