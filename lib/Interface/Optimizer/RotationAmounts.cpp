//===- RotationAmounts.cpp - Extend the amounts of narrowed rotations -----===//
//
// InstCombine narrows a rotation whose result is truncated. It truncates the
// amount, too, even if that has fewer bits than the result:
//
//   ulong c = state >> 32;
//   uchar n = amount, m = -n;
//   uint rotated = c >> (n & 31) | c << (m & 31);
//
//===----------------------------------------------------------------------===//

#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/IntrinsicInst.h"

using namespace llvm;

#define VISIT_TRUNC(PREFIX)                                                    \
  PREFIX##_ZN4llvm16InstCombinerImpl10visitTruncERNS_9TruncInstE

extern "C" Instruction *VISIT_TRUNC(__real_)(void *Combiner, TruncInst &Cast);

static bool isFunnelShift(const Instruction *I) {
  const auto *Call = dyn_cast_or_null<IntrinsicInst>(I);
  return Call && (Call->getIntrinsicID() == Intrinsic::fshl ||
                  Call->getIntrinsicID() == Intrinsic::fshr);
}

extern "C" Instruction *VISIT_TRUNC(__wrap_)(void *Combiner, TruncInst &Cast) {
  Instruction *Result = VISIT_TRUNC(__real_)(Combiner, Cast);
  if (!isFunnelShift(Result))
    return Result;
  auto *Amount = dyn_cast<TruncInst>(Result->getOperand(2));
  if (Amount && Amount->getSrcTy()->getScalarSizeInBits() <
                    Amount->getDestTy()->getScalarSizeInBits())
    Result->setOperand(2, IRBuilder<>(Amount).CreateZExt(Amount->getOperand(0),
                                                         Amount->getDestTy()));
  return Result;
}
