//===- ReportBench.cpp - Time to print the report of a program ------------===//

#include "kclc/cl_compiler.h"
#include <benchmark/benchmark.h>
#include <string>

/// Compiles and links a kernel with about 10,000 instructions.
static _cl_compiler_handle *makeLargeProgram() {
  std::string Source = "kernel void large(global uint *p) { uint x = *p;\n";
  for (unsigned I = 0; I < 2500; ++I)
    Source += "x = (x ^ " + std::to_string(I * 7919 + 12345) +
              "u) * 3u + (x >> " + std::to_string(I % 13 + 3) + ");\n";
  Source += "*p = x; }";
  constexpr cl_compiler_target Chip = cl_compiler_target(0x44021400);
  _cl_compiler_llvm_instance *Instance = cl_compiler_create_llvm_instance();
  _cl_compiler_handle *Module = cl_compiler_compile_source(
      Instance, Chip, CL_COMPILER_TARGET_32, "", 0, nullptr, nullptr,
      Source.c_str(), Source.size(), CL_COMPILER_SOURCE_TEXT, nullptr);
  return cl_compiler_link_program(Instance, Chip, CL_COMPILER_TARGET_32, "", 1,
                                  &Module);
}

static void report(benchmark::State &State) {
  static _cl_compiler_handle *const Program = makeLargeProgram();
  const _cl_compiler_program *Executable =
      cl_compiler_handle_to_executable(Program);
  for (auto _ : State) {
    char *Text = cl_compiler_disassemble(Executable);
    if (!Text)
      return State.SkipWithError("no report");
    cl_compiler_free_assembly(Text);
  }
  State.counters["instructions"] = Executable->ddl_data->code_size / 8;
}
BENCHMARK(report)->Unit(benchmark::kMillisecond);
