//===- PackedElements.cpp - Load elements smaller than a byte -------------===//
//
// InstCombine can turn the extraction of a few bits of a wide vector element
// into an extractelement of a vector of i4 or smaller. VectorCombine would
// replace that with a scalar load from a wrong address: it assumes that each
// element has its own byte. To avoid that, this pass loads bytes and extracts
// the elements with shifts:
//
//   %v = load <8 x i4>              %b = load <4 x i8>
//   %e = extractelement %v, 5   =>  %c = extractelement %b, 2
//                                   %e = trunc (lshr %c, 4) to i4
//
//===----------------------------------------------------------------------===//

#include "Passes.h"
#include "Support/CFGAnalyses.h"
#include "Transforms/Vectorize/Vectorizers.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Instructions.h"

using namespace llvm;

namespace {
class PackedElements : public FunctionPass {
public:
  static char ID;
  PackedElements() : FunctionPass(ID) {}

  bool runOnFunction(Function &F) override;
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    KGPU::setPreservesCFG(AU);
  }
};
} // namespace

char PackedElements::ID;
INITIALIZE_PASS(PackedElements, "kgpu-packed-elements",
                "Load elements smaller than a byte", false, false)

FunctionPass *llvm::createPackedElementsPass() { return new PackedElements; }

constexpr unsigned BitsPerByte = 8;

/// Whether each byte contains several elements, and the last one is full.
static bool isPacked(const Type &T) {
  const auto *Vector = dyn_cast<FixedVectorType>(&T);
  const unsigned Width = T.getScalarSizeInBits();
  return Vector && T.isIntOrIntVectorTy() && Width < BitsPerByte &&
         BitsPerByte % Width == 0 &&
         Vector->getNumElements() * Width % BitsPerByte == 0;
}

static void loadBytes(LoadInst &Load) {
  IRBuilder<> B(&Load);
  const unsigned Width = Load.getType()->getScalarSizeInBits();
  Type *BytesType = FixedVectorType::get(
      B.getInt8Ty(),
      Load.getType()->getPrimitiveSizeInBits().getFixedSize() / BitsPerByte);
  LoadInst *Bytes = B.CreateAlignedLoad(
      BytesType,
      B.CreateBitCast(Load.getPointerOperand(),
                      BytesType->getPointerTo(Load.getPointerAddressSpace())),
      Load.getAlign());
  Bytes->setAAMetadata(Load.getAAMetadata());
  for (User *U : make_early_inc_range(Load.users())) {
    auto *Element = dyn_cast<ExtractElementInst>(U);
    auto *Index =
        Element ? dyn_cast<ConstantInt>(Element->getIndexOperand()) : nullptr;
    if (!Index)
      continue;
    const uint64_t FirstBit = Index->getZExtValue() * Width;
    Value *Byte = B.CreateExtractElement(Bytes, FirstBit / BitsPerByte);
    Element->replaceAllUsesWith(B.CreateTrunc(
        B.CreateLShr(Byte, FirstBit % BitsPerByte), Element->getType()));
    Element->eraseFromParent();
  }
  if (!Load.use_empty())
    Load.replaceAllUsesWith(B.CreateBitCast(Bytes, Load.getType()));
  Load.eraseFromParent();
}

bool PackedElements::runOnFunction(Function &F) {
  SmallVector<LoadInst *, 4> Loads;
  for (Instruction &I : instructions(F))
    if (auto *Load = dyn_cast<LoadInst>(&I);
        Load && Load->isSimple() && isPacked(*Load->getType()))
      Loads.push_back(Load);
  for (LoadInst *Load : Loads)
    loadBytes(*Load);
  return !Loads.empty();
}
