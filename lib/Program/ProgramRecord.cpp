//===- ProgramRecord.cpp - Create and release program records -------------===//

#include "Program/ProgramRecord.h"
#include "llvm/ADT/ArrayRef.h"
#include <cstring>

using namespace llvm;

const char *copyText(StringRef Text) {
  char *Copy = new char[Text.size() + 1];
  std::memcpy(Copy, Text.data(), Text.size());
  Copy[Text.size()] = 0;
  return Copy;
}

_cl_compiler_program *createErrorProgram(uint32_t ErrorCode, StringRef Log) {
  auto *Program = new _cl_compiler_program();
  Program->error_code = ErrorCode;
  if (!Log.empty()) {
    Program->build_log = copyText(Log);
    Program->build_log_size = Log.size() + 1;
  }
  return Program;
}

static void release(const _cl_compiler_kernel_dil &Kernel) {
  delete[] Kernel.name;
  delete[] Kernel.attributes;
  if (Kernel.args)
    for (const auto &Arg : makeArrayRef(Kernel.args, Kernel.num_args)) {
      delete[] Arg.type_name;
      delete[] Arg.name;
    }
  delete[] Kernel.args;
  delete Kernel.rs_kernel_info;
  delete[] Kernel.rs_global_words;
}

static void release(const _cl_compiler_kernel_ddl &Kernel) {
  if (Kernel.args)
    for (const auto &Arg : makeArrayRef(Kernel.args, Kernel.num_args))
      delete Arg.runtime_consts;
  delete[] Kernel.args;
  delete[] Kernel.sampler_literals;
  delete[] Kernel.global_accesses;
}

static void release(_cl_compiler_global_vars *Globals) {
  if (!Globals)
    return;
  for (_cl_compiler_global_var *Var :
       makeArrayRef(Globals->vars, Globals->count)) {
    if (!Var)
      continue;
    delete[] Var->init_values;
    delete[] Var->fixups;
    delete[] Var->name;
    delete Var;
  }
  delete[] Globals->vars;
  delete Globals;
}

static void release(_cl_compiler_ddl_data *Data) {
  if (!Data)
    return;
  delete[] Data->code;
  delete[] Data->debug_info;
  delete[] Data->literals32;
  if (Data->constantAgg)
    for (const auto &Aggregate :
         makeArrayRef(Data->constantAgg, Data->num_const_aggregates))
      delete[] Aggregate.words;
  delete[] Data->constantAgg;
  if (Data->kernels)
    for (const auto &Kernel : makeArrayRef(Data->kernels, Data->num_kernels))
      release(Kernel);
  delete[] Data->kernels;
  release(Data->global_vars);
  delete Data;
}

void cl_free_linked_program(_cl_compiler_program *&Program) {
  if (!Program)
    return;
  delete[] Program->printf_buffer_metadata;
  if (Program->rs_globals) {
    delete[] Program->rs_globals->globals;
    delete[] Program->rs_globals->functions;
  }
  delete Program->rs_globals;
  if (Program->kernels)
    for (const auto &Kernel :
         makeArrayRef(Program->kernels, Program->num_kernels))
      release(Kernel);
  delete[] Program->kernels;
  delete[] Program->build_log;
  release(Program->ddl_data);
  if (Program->obj_buffer)
    delete[] Program->obj_buffer->data;
  delete Program->obj_buffer;
  delete Program;
  Program = nullptr;
}
