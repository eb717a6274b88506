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

struct _cl_compiler_kernel_arg_ddl {
  /* Constant of the argument's first word; image or sampler slot of those. */
  uint32_t reg;
  uint32_t pass_by;
  uint32_t sampler_const_reg;
  struct _cl_compiler_runtime_consts *runtime_consts; /* or null */
  uint32_t reserved0;
  uint32_t aux_reg; /* images and samplers only */
  uint32_t arg_attributes;
  uint32_t subgroup_uniform_slot; /* valid when arg_attributes is 1 */
  uint32_t tensor_height_const_reg;
  /* Not 0: the kernel reads the buffer as a texture, which doesn't show what the
     launch writes. Start the kernel called NAME$fallback instead where the same
     buffer is another argument. */
  uint32_t promote_pointer_to_buffer;
  uint32_t texture_slot_for_promoted_buffer;
  uint32_t channel_order_for_promoted_buffer;
  uint32_t channel_data_type_for_promoted_buffer;
  uint8_t reserved1[44];
};

struct _cl_compiler_sampler_literal {
  uint32_t id;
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
  uint32_t entry_offset;  /* bytes into the program's code */
  uint32_t code_size;     /* bytes, the functions behind the kernel included */
  uint32_t num_full_regs; /* registers of four 32-bit components */
  uint32_t num_half_regs; /* registers of four 16-bit components */
  uint32_t stack_size;    /* bytes per work-item */
  uint32_t max_flow_control_depth;
  uint32_t local_memory_size; /* bytes */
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

/* The word at init_location becomes the address of base_variable + offset. */
struct _cl_compiler_global_var_fixup {
  uint32_t base_variable;
  uint32_t offset;
  uint32_t init_location; /* bytes from the variable's start */
};

struct _cl_compiler_global_var {
  uint32_t reg; /* constant */
  uint32_t num_elements;
  uint32_t src_size; /* bytes */
  uint32_t dst_size;
  uint32_t *init_values;
  uint32_t num_fixups;
  struct _cl_compiler_global_var_fixup *fixups;
  const char *name;
};

struct _cl_compiler_global_vars {
  uint32_t count;
  struct _cl_compiler_global_var **vars;
};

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
  uint32_t local_size_reg;             /* uniform */
  uint32_t local_id_reg;
  uint32_t combined_num_groups_reg; /* constant */
  uint32_t divided_num_groups_reg;  /* constant */
  uint32_t group_id_offset_reg;     /* constant */
  uint32_t divided_group_id_reg;    /* uniform */
  uint32_t local_offset_reg;        /* uniform */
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
  uint32_t printf_buffer_device_reg; /* constant */
  uint32_t feature_value94;
  uint32_t work_dimension_reg;       /* constant */
  uint32_t device_ex_lock_const_reg; /* constant, as all that follow */
  uint32_t device_atomic_lock_const_reg;
  uint32_t reserved0;
  uint32_t private_mem_base_const_reg;
  uint32_t private_mem_end_const_reg;
  uint32_t local_mem_base_const_reg;
  uint32_t local_mem_end_const_reg;
  uint32_t kek_command_queue_reg;
  uint32_t kek_event_queue_reg;
  uint32_t kek_event_profiling_buffer_reg;
  struct _cl_compiler_global_vars *global_vars; /* or null */
  uint32_t program_attributes;
  uint32_t enqueued_local_size_reg;
  uint32_t fake_local_mem_base_const_reg;
  uint32_t local_linear_id_reg; /* general */
  uint32_t obj_format_version;
  uint32_t uche_trap_base_reg;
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
