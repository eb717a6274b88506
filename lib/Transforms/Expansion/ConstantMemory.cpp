//===- ConstantMemory.cpp - Reads of what never changes -------------------===//

#include "Transforms/Expansion/ExpandedCall.h"

using namespace llvm;
using namespace llvm::KGPU;

/// Memory that nobody writes while the shader runs.
static Value *readConstantMemory(ExpandedCall &E) {
  enum { Address, Distance, Start };
  IRBuilder<> &B = E.B;
  Type *T = E.Call.getType();
  const unsigned Space = E.arg(Address)->getType()->getPointerAddressSpace();
  Value *Bytes = B.CreateGEP(
      B.getInt8Ty(), B.CreateBitCast(E.arg(Address), B.getInt8PtrTy(Space)),
      B.CreateAdd(E.arg(Distance), E.arg(Start)));
  LoadInst *Load = B.CreateAlignedLoad(
      T, B.CreateBitCast(Bytes, T->getPointerTo(Space)), Align(4));
  Load->setMetadata(LLVMContext::MD_invariant_load,
                    MDNode::get(B.getContext(), None));
  return Load;
}

ArrayRef<LoweringRow> KGPU::getConstantMemoryLowerings() {
  static constexpr LoweringRow Rows[] = {
      {Intrinsic::kgpu_load_readonly_memory, readConstantMemory},
  };
  return Rows;
}
