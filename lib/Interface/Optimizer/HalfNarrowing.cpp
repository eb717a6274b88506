//===- HalfNarrowing.cpp - Keep float arithmetic on extended halves -------===//
//
// InstCombine narrows float arithmetic to half if its operands are extended
// halves and its result is truncated to half. That changes results where half
// instructions flush denormals.
//
//===----------------------------------------------------------------------===//

#include "Chip/ProgramKind.h"
#include "IR/KContext.h"
#include "llvm/IR/IntrinsicInst.h"
#include "llvm/IR/Module.h"

using namespace llvm;

#define VISIT_FPTRUNC(PREFIX)                                                  \
  PREFIX##_ZN4llvm16InstCombinerImpl12visitFPTruncERNS_11FPTruncInstE

extern "C" Instruction *VISIT_FPTRUNC(__real_)(void *Combiner,
                                               FPTruncInst &Cast);

/// Whether \p I flushes denormals if it is narrowed. Operations on the sign
/// don't.
static bool losesDenormals(const Instruction &I) {
  const auto *Call = dyn_cast<IntrinsicInst>(&I);
  return I.isBinaryOp() || (Call && Call->getIntrinsicID() != Intrinsic::fabs);
}

extern "C" Instruction *VISIT_FPTRUNC(__wrap_)(void *Combiner,
                                               FPTruncInst &Cast) {
  const auto *Computed = dyn_cast<Instruction>(Cast.getOperand(0));
  const bool IsFloatNeeded =
      Cast.getType()->getScalarType()->isHalfTy() && Computed &&
      losesDenormals(*Computed) && !Computed->hasApproxFunc() &&
      !KContext::of(Cast.getContext()).getCompileFlags().KeepHalfDenormals &&
      ProgramKind(*Cast.getModule()).isKernel();
  return IsFloatNeeded ? nullptr : VISIT_FPTRUNC(__real_)(Combiner, Cast);
}
