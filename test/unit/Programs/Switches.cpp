//===- Switches.cpp - Random values for boolean named options -------------===//

#include "Switches.h"
#include "Driver/LLVMSetup.h"
#include "Pipeline/PassSwitches.h"
#include "kclc/cl_compiler.h"
#include "llvm/ADT/STLExtras.h"
#include "llvm/Support/CommandLine.h"
#include <algorithm>
#include <random>

using namespace llvm;

/// Whether to test an option. Others only print, are always on, are synonyms,
/// or verify information that LLVM itself doesn't update.
static bool isTried(StringRef Name) {
  return Name != "assume-preserve-all" && !Name.startswith("print-") &&
         !Name.startswith("time-passes") && !Name.startswith("stats") &&
         Name != "verify-ir" && Name != "verify-machineinstrs" &&
         Name != "verify-assumption-cache" &&
         Name != "use-gvn-after-vectorization";
}

/// Whether the library accepts an option. Its copy of LLVM has fewer than that
/// of the test.
static bool isKnown(_cl_compiler_llvm_instance *Instance, StringRef Name) {
  _cl_compiler_handle *Handle = cl_compiler_link_program(
      Instance, cl_compiler_target(0x44021400), CL_COMPILER_TARGET_32,
      (" -llvm -" + Name + "=0").str().c_str(), 0, nullptr);
  const bool Result =
      StringRef(cl_compiler_get_build_log(Handle)) == "Nothing to link\n";
  cl_compiler_free_handle(Handle);
  return Result;
}

static std::vector<StringRef> findSwitches() {
  initializeLLVM();
  KGPU::declarePassSwitches();
  std::vector<StringRef> Names;
  _cl_compiler_llvm_instance *Instance = cl_compiler_create_llvm_instance();
  for (const auto &Entry : cl::getRegisteredOptions())
    if (Entry.second->getValueExpectedFlag() == cl::ValueOptional &&
        isTried(Entry.first()) && isKnown(Instance, Entry.first()))
      Names.push_back(Entry.first());
  cl_compiler_destroy_llvm_instance(Instance);
  llvm::sort(Names);
  return Names;
}

std::string chooseSwitches(unsigned Seed, const std::string &Order) {
  static const std::vector<StringRef> Names = findSwitches();
  std::seed_seq Start(Order.begin(), Order.end());
  std::mt19937 Random(Start);
  std::vector<StringRef> Shuffled = Names;
  std::shuffle(Shuffled.begin(), Shuffled.end(), Random);
  std::string Options;
  for (size_t I = 0; I != Shuffled.size(); ++I) {
    const bool IsOn = Random() % 2;
    if (I % SwitchGroups == Seed % SwitchGroups)
      Options += (" -" + Shuffled[I] + (IsOn ? "=1" : "=0")).str();
  }
  return Options;
}
