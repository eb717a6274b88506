//===- HalfNarrowing.cpp - Sums of floats that stay such ------------------===//
//
// Instruction combining computes in halves what a program computes in floats
// that were halves and become some again. That gives the same only where half
// arithmetic knows denormal numbers.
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

/// Whether \p I takes denormal halves for zeros if it is narrowed. Signs don't.
static bool losesDenormals(const Instruction &I) {
  const auto *Call = dyn_cast<IntrinsicInst>(&I);
  return I.isBinaryOp() || (Call && Call->getIntrinsicID() != Intrinsic::fabs);
}

extern "C" Instruction *VISIT_FPTRUNC(__wrap_)(void *Combiner,
                                               FPTruncInst &Cast) {
  const auto *Computed = dyn_cast<Instruction>(Cast.getOperand(0));
  const bool MustStay =
      Cast.getType()->getScalarType()->isHalfTy() && Computed &&
      losesDenormals(*Computed) && !Computed->hasApproxFunc() &&
      !KContext::of(Cast.getContext()).getCompileFlags().KeepHalfDenormals &&
      ProgramKind(*Cast.getModule()).isKernel();
  return MustStay ? nullptr : VISIT_FPTRUNC(__real_)(Combiner, Cast);
}
