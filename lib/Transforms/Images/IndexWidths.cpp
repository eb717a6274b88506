//===- IndexWidths.cpp - Indexes as wide as the memory unit reads them ----===//
//
// It takes 32 bits for an element of a buffer and for each coordinate of an
// image. A driver hands on what the program counts in.
//
//===----------------------------------------------------------------------===//

#include "IR/Rewrite/RetypedCalls.h"
#include "Transforms/Images/ImageLowering.h"

using namespace llvm;
using namespace llvm::KGPU;

/// Where \p Call says which element it accesses; none for other calls.
static Optional<unsigned> getIndexOperand(const CallInst &Call) {
  switch (getIntrinsicID(Call)) {
  case Intrinsic::kgpu_load_uav:
  case Intrinsic::kgpu_store_uav:
    return unsigned(load_uav::Coordinates);
  case Intrinsic::kgpu_atomic_op_uav:
  case Intrinsic::kgpu_atomic64_op_uav:
    return unsigned(atomic_op_uav::Coordinates);
  default:
    return None;
  }
}

bool KGPU::needsIndexCast(const CallInst &Call) {
  const Optional<unsigned> Index = getIndexOperand(Call);
  return Index &&
         !Call.getArgOperand(*Index)->getType()->isIntOrIntVectorTy(32);
}

Value *KGPU::lowerIndex(ImageCallLowering &L) {
  SmallVector<Value *, 8> Arguments(L.Call.args());
  Value *&Index = Arguments[*getIndexOperand(L.Call)];
  Index = getWordIndex(L.B, Index);
  return callWithTypes(L.Call, L.Call.getType(), Arguments);
}

Value *KGPU::getWordIndex(IRBuilderBase &B, Value *Index) {
  Type *T = Index->getType();
  return T->isIntOrIntVectorTy()
             ? B.CreateSExtOrTrunc(Index, T->getWithNewBitWidth(32))
             : Index;
}
