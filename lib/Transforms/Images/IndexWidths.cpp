//===- IndexWidths.cpp - Convert indexes of memory accesses to 32 bits ----===//
//
// The memory unit needs 32-bit buffer indexes and image coordinates. Drivers
// pass on the integer type of the program.
//
//===----------------------------------------------------------------------===//

#include "IR/Rewrite/RetypedCalls.h"
#include "Transforms/Images/ImageLowering.h"

using namespace llvm;
using namespace llvm::KGPU;

/// The operand of \p Call with its index or coordinates; none for other calls.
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
  Index = getIndex32(L.B, Index);
  return callWithTypes(L.Call, L.Call.getType(), Arguments);
}

Value *KGPU::getIndex32(IRBuilderBase &B, Value *Index) {
  Type *T = Index->getType();
  return T->isIntOrIntVectorTy()
             ? B.CreateSExtOrTrunc(Index, T->getWithNewBitWidth(32))
             : Index;
}
