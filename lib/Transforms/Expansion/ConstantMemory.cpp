//===- ConstantMemory.cpp - Lower loads from read-only memory -------------===//
//
// Lowers llvm.kgpu.load.readonly.memory to an ordinary load with the metadata
// `invariant.load`, which other passes can optimise.
//
//===----------------------------------------------------------------------===//

#include "Transforms/Expansion/ExpandedCall.h"

using namespace llvm;
using namespace llvm::KGPU;

/// The memory doesn't change while the shader executes, so that the load is
/// invariant.
static Value *lowerReadOnlyLoad(ExpandedCall &E) {
  enum { Address, Offset, Start };
  IRBuilder<> &B = E.B;
  Type *T = E.Call.getType();
  const unsigned Space = E.arg(Address)->getType()->getPointerAddressSpace();
  Value *Bytes = B.CreateGEP(
      B.getInt8Ty(), B.CreateBitCast(E.arg(Address), B.getInt8PtrTy(Space)),
      B.CreateAdd(E.arg(Offset), E.arg(Start)));
  LoadInst *Load = B.CreateAlignedLoad(
      T, B.CreateBitCast(Bytes, T->getPointerTo(Space)), Align(4));
  Load->setMetadata(LLVMContext::MD_invariant_load,
                    MDNode::get(B.getContext(), None));
  return Load;
}

ArrayRef<LoweringRow> KGPU::getConstantMemoryLowerings() {
  static constexpr LoweringRow Rows[] = {
      {Intrinsic::kgpu_load_readonly_memory, lowerReadOnlyLoad},
  };
  return Rows;
}
