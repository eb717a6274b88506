//===- PassSteps.h - Optional steps of passes -------------------*- C++ -*-===//
//
// Some passes consist of several optimisations. Each of these steps is
// registered with a name, as if it were a pass: -leave-out and
// -opt-bisect-limit apply to it, and -print-before and -print-after if runStep
// calls it. As separate passes they would take longer, since the pass manager
// updates its analyses after each one.
//
//   static constexpr PassStep FoldThis{"kgpu-fold-this"};
//
//   INITIALIZE_PASS_WITH_STEPS(MyPass, "kgpu-my-pass", "My pass", &FoldThis)
//
//   Changed |= KGPU::runStep(FoldThis, F, [&] { return foldThis(F); });
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_PASSSTEPS_H
#define KCLC_PASSSTEPS_H

#include "Passes.h"
#include "Support/OptionalPasses.h"
#include "llvm/ADT/STLExtras.h"
#include "llvm/IR/PrintPasses.h"
#include "llvm/PassInfo.h"
#include "llvm/PassRegistry.h"
#include "llvm/Support/Debug.h"
#include "llvm/Support/raw_ostream.h"

namespace llvm {
namespace KGPU {

/// Its address is the ID in the registry.
struct PassStep {
  StringLiteral Argument;
  /// Creates a pass that only runs this step. Null if there is none.
  PassInfo::NormalCtor_t Create = nullptr;
};

inline void registerSteps(PassRegistry &Registry,
                          ArrayRef<const PassStep *> Steps) {
  for (const PassStep *Step : Steps)
    Registry.registerPass(*new PassInfo(Step->Argument, Step->Argument, Step,
                                        Step->Create, /*isCFGOnly=*/false,
                                        /*is_analysis=*/false),
                          /*ShouldFree=*/true);
}

/// Whether a step runs on \p F. For steps that alternate with others, so that
/// runStep can't call them.
template <typename FunctionT>
bool isStepEnabled(const PassStep &Step, const FunctionT &F) {
  return !isLeftOut(&Step, F.getName());
}

template <typename FunctionT>
void printStep(StringRef When, const PassStep &Step, const FunctionT &F) {
  if (!isFunctionInPrintList(F.getName()))
    return;
  dbgs() << "# *** IR Dump " << When << ' ' << Step.Argument << " ***:\n";
  F.print(dbgs());
}

/// Calls \p Run, which changes the function \p F, unless an option leaves out
/// the step. Returns whether it changed \p F. Of the steps that didn't,
/// -print-after-all prints none.
template <typename FunctionT>
bool runStep(const PassStep &Step, FunctionT &F, function_ref<bool()> Run) {
  if (!mayHavePassOptions())
    return Run();
  if (!isStepEnabled(Step, F))
    return false;
  if (shouldPrintBeforePass(Step.Argument) && !shouldPrintBeforeAll())
    printStep("Before", Step, F);
  const bool Changed = Run();
  if (shouldPrintAfterPass(Step.Argument) &&
      (Changed || !shouldPrintAfterAll()))
    printStep("After", Step, F);
  return Changed;
}

} // namespace KGPU
} // namespace llvm

/// Registers a pass without dependencies, and its steps.
#define INITIALIZE_PASS_WITH_STEPS(CLASS, ARG, NAME, ...)                      \
  INITIALIZE_PASS_BEGIN(CLASS, ARG, NAME, false, false)                        \
  KGPU::registerSteps(Registry, {__VA_ARGS__});                                \
  INITIALIZE_PASS_END(CLASS, ARG, NAME, false, false)

#endif // KCLC_PASSSTEPS_H
