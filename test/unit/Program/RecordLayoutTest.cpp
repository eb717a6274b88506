//===- RecordLayoutTest.cpp - Check the layouts of records ----------------===//

#include "Formats/ObjectFormat.h"
#include "kclc/program.h"
#include <gtest/gtest.h>

#define AT(OFFSET, RECORD, FIELD)                                              \
  static_assert(offsetof(RECORD, FIELD) == OFFSET, "binary interface")

static_assert(sizeof(_cl_compiler_program) == 96, "binary interface");
AT(8, _cl_compiler_program, kernels);
AT(16, _cl_compiler_program, error_code);
AT(24, _cl_compiler_program, build_log);
AT(40, _cl_compiler_program, printf_buffer_metadata);
AT(48, _cl_compiler_program, rs_globals);
AT(56, _cl_compiler_program, obj_kind_marker);
AT(64, _cl_compiler_program, target);
AT(80, _cl_compiler_program, obj_buffer);
AT(88, _cl_compiler_program, ddl_data);

static_assert(sizeof(_cl_compiler_kernel_dil) == 144, "binary interface");
AT(12, _cl_compiler_kernel_dil, num_args);
AT(16, _cl_compiler_kernel_dil, reqd_work_group_size);
AT(32, _cl_compiler_kernel_dil, args);
AT(40, _cl_compiler_kernel_dil, rs_kernel_info);
AT(56, _cl_compiler_kernel_dil, attributes);
AT(72, _cl_compiler_kernel_dil, rs_global_words);

static_assert(sizeof(_cl_compiler_kernel_arg_dil) == 112, "binary interface");
AT(8, _cl_compiler_kernel_arg_dil, type);
AT(28, _cl_compiler_kernel_arg_dil, size);
AT(32, _cl_compiler_kernel_arg_dil, name);

static_assert(sizeof(_cl_compiler_ddl_data) == 216, "binary interface");
AT(8, _cl_compiler_ddl_data, code);
AT(32, _cl_compiler_ddl_data, combined_global_size_reg);
AT(48, _cl_compiler_ddl_data, local_size_reg);
AT(52, _cl_compiler_ddl_data, local_id_reg);
AT(68, _cl_compiler_ddl_data, divided_group_id_reg);
AT(72, _cl_compiler_ddl_data, local_offset_reg);
AT(80, _cl_compiler_ddl_data, literal_base_reg);
AT(88, _cl_compiler_ddl_data, literals32);
AT(104, _cl_compiler_ddl_data, constantAgg);
AT(120, _cl_compiler_ddl_data, kernels);
AT(128, _cl_compiler_ddl_data, hw_workarounds);
AT(140, _cl_compiler_ddl_data, work_dimension_reg);
AT(156, _cl_compiler_ddl_data, private_mem_base_const_reg);
AT(168, _cl_compiler_ddl_data, local_mem_end_const_reg);
AT(184, _cl_compiler_ddl_data, global_vars);
AT(204, _cl_compiler_ddl_data, local_linear_id_reg);
AT(212, _cl_compiler_ddl_data, uche_trap_base_reg);

static_assert(sizeof(_cl_compiler_kernel_ddl) == 168, "binary interface");
AT(24, _cl_compiler_kernel_ddl, local_memory_size);
AT(32, _cl_compiler_kernel_ddl, args);
AT(48, _cl_compiler_kernel_ddl, sampler_literals);
AT(64, _cl_compiler_kernel_ddl, atomic_opt_shift_reg);
AT(76, _cl_compiler_kernel_ddl, attributes);
AT(96, _cl_compiler_kernel_ddl, global_accesses);
AT(132, _cl_compiler_kernel_ddl, hw_code_crc);
AT(144, _cl_compiler_kernel_ddl, num_full_regs_1x32);

static_assert(sizeof(_cl_compiler_kernel_arg_ddl) == 104, "binary interface");
AT(16, _cl_compiler_kernel_arg_ddl, runtime_consts);
AT(28, _cl_compiler_kernel_arg_ddl, aux_reg);
AT(56, _cl_compiler_kernel_arg_ddl, channel_data_type_for_promoted_buffer);

static_assert(sizeof(_cl_compiler_const_aggregate) == 24, "binary interface");
static_assert(sizeof(_cl_compiler_global_var) == 48, "binary interface");
static_assert(sizeof(_cl_compiler_global_var_fixup) == 12, "binary interface");
static_assert(sizeof(_cl_compiler_sampler_literal) == 16, "binary interface");

AT(28, KGPUObjHeader, Flags);
AT(34, KGPUObjHeader, VersionIncrement);
AT(24, KGPUShaderMetaData, ConstRegs);
AT(96, KGPUShaderMetaData, PerfHint);
AT(52, KGPUObjCLProg, LocalOffsetReg);
AT(92, KGPUObjCLProg, PrintfBufferReg);
AT(128, KGPUObjCLProg, UCHETrapBaseReg);
AT(156, KGPUObjCLProg, HasPerKernelLayout);
AT(24, KGPUObjKernelSymbol, KernelEntryOffset);
AT(92, KGPUObjKernelSymbol, KernelResumeCounterLimit);
AT(140, KGPUObjKernelSymbol, HWCodeCRC);
AT(164, KGPUObjKernelSymbol, HasYield);
AT(56, KGPUObjKernelArgSymbol, PassByReference);
AT(108, KGPUObjKernelArgSymbol, ChannelDataTypeForPromotedBuffer);
