//===- ConstantImageLoads.cpp - Texels as constants of a sub-group --------===//
//
// A sub-group can copy a part of an image's row to where it has its constants.
// Every lane reads all of the texels and writes them to memory, so that nobody
// depends on another lane.
//
//===----------------------------------------------------------------------===//

#include "IR/ImageAttributes.h"
#include "IR/IntrinsicOperands.h"
#include "IR/KGPUIntrinsics.h"
#include "IR/Rewrite/CountedLoop.h"
#include "Transforms/Images/ImagePasses.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Module.h"
#include "llvm/Pass.h"

using namespace llvm;
using namespace llvm::KGPU;

namespace {
class ConstantImageLoads : public FunctionPass {
public:
  static char ID;
  ConstantImageLoads() : FunctionPass(ID) {}
  bool runOnFunction(Function &F) override;
  StringRef getPassName() const override {
    return "Texels as constants of a sub-group";
  }
};
} // namespace

char ConstantImageLoads::ID;

FunctionPass *llvm::createConstantImageLoadsPass() {
  return new ConstantImageLoads;
}

static void copyTexels(CallInst &Copy) {
  using namespace TexelCopy;
  IRBuilder<> B(&Copy);
  Value *To = Copy.getArgOperand(TexelCopy::To);
  auto *Row =
      cast<FixedVectorType>(To->getType()->getNonOpaquePointerElementType());
  // Eight halves are two texels.
  constexpr unsigned Channels = 4;
  const unsigned PerRow = Row->getNumElements() / Channels;
  auto *Texel = FixedVectorType::get(Row->getElementType(), Channels);
  ImageDescriptor Image =
      ImageDescriptor::get(Copy.getArgOperand(TexelCopy::Descriptor));
  Image.Flags |= ImageReadOnly;

  Value *Number = startCountedLoop(
      B, Copy, B.CreateMul(Copy.getArgOperand(NumRows), B.getInt32(PerRow)));
  Value *First = Copy.getArgOperand(Coordinate);
  Value *Place = B.CreateInsertElement(
      First, B.CreateAdd(B.CreateExtractElement(First, uint64_t(0)), Number),
      uint64_t(0));
  Value *Source = Copy.getArgOperand(TexelCopy::Image);
  constexpr unsigned NoSampler = 0;
  Value *None = UndefValue::get(FixedVectorType::get(B.getFloatTy(), 1));
  Value *Data = B.CreateCall(
      KGPU::getDeclaration(Copy.getModule(), Intrinsic::kgpu_opencl_image_load,
                           {Texel, Source->getType(), Place->getType(),
                            None->getType(), None->getType()}),
      {Source, Place, B.getInt32(NoSampler), Image.getConstant(B.getContext()),
       None, None});
  Value *Texels = B.CreateBitCast(
      To, Texel->getPointerTo(To->getType()->getPointerAddressSpace()));
  Value *Index = B.CreateAdd(
      B.CreateMul(Copy.getArgOperand(ToRow), B.getInt32(PerRow)), Number);
  B.CreateStore(Data, B.CreateGEP(Texel, Texels, Index));
  Copy.eraseFromParent();
}

bool ConstantImageLoads::runOnFunction(Function &F) {
  SmallVector<CallInst *, 4> Copies;
  for (Instruction &I : instructions(F))
    if (getIntrinsicID(I) == Intrinsic::kgpu_ldibk)
      Copies.push_back(cast<CallInst>(&I));
  for (CallInst *Copy : Copies)
    copyTexels(*Copy);
  return !Copies.empty();
}
