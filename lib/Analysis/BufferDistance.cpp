//===- BufferDistance.cpp - What a pointer adds to its buffer -------------===//

#include "Analysis/BufferDistance.h"
#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/Operator.h"

using namespace llvm;
using namespace llvm::KGPU;

Value *KGPU::getAccessedPointer(Instruction &I) {
  const unsigned Id = getIntrinsicID(I);
  return Id == Intrinsic::kgpu_fload_component ||
                 Id == Intrinsic::kgpu_iload_component
             ? I.getOperand(0)
             : getLoadStorePointerOperand(&I);
}

Optional<BufferDistance> BufferDistance::of(Value &Pointer,
                                            const DataLayout &DL) {
  constexpr unsigned MaxSteps = 8;
  APInt Offset(64, 0);
  BufferDistance Distance;
  Distance.Base = Pointer.stripPointerCasts();
  while (auto *GEP = dyn_cast<GetElementPtrInst>(Distance.Base)) {
    if (!cast<GEPOperator>(GEP)->collectOffset(DL, 64, Distance.Steps,
                                               Offset) ||
        Distance.Steps.size() > MaxSteps)
      return None;
    Distance.Base = GEP->getPointerOperand()->stripPointerCasts();
  }
  Distance.Constant = Offset.getSExtValue();
  return Distance;
}
