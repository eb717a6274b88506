//===- SplitGEPOffsets.cpp - Constants behind the index -------------------===//
//
// Accesses add a constant to their address by themselves, and neighbours share
// what is left:
//
//   gep %a, (sext (add nsw %x, 5))   =>   gep (gep %a, (sext %x)), 5
//
// Without this, real programs take 1 % longer, and a product of a matrix and a
// vector 40 %.
//
//===----------------------------------------------------------------------===//

#include "Analysis/BufferDistance.h"
#include "Analysis/IndexOffsets.h"
#include "IR/Metadata/Marks.h"
#include "Passes.h"
#include "Transforms/Scalar/ScalarPasses.h"
#include "llvm/ADT/DepthFirstIterator.h"
#include "llvm/Analysis/TargetTransformInfo.h"
#include "llvm/IR/CFG.h"
#include "llvm/IR/GetElementPtrTypeIterator.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/Module.h"
#include "llvm/Pass.h"
#include "llvm/Transforms/Utils/Local.h"

using namespace llvm;
using KGPU::IndexOffset;

namespace {

class SplitGEPOffsets : public FunctionPass {
public:
  static char ID;
  SplitGEPOffsets() : FunctionPass(ID) {}

  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.addRequired<TargetTransformInfoWrapperPass>();
    AU.setPreservesCFG();
  }
  bool runOnFunction(Function &F) override;
};

/// An operand of a GEP that contains a constant.
struct Index {
  unsigned Operand;
  IndexOffset Sum;
  /// Whether constants may leave the variable, too.
  bool HasTerms;

  Value *createVariable(const GetElementPtrInst &GEP, IRBuilderBase &B) const;
};

} // namespace

char SplitGEPOffsets::ID;
INITIALIZE_PASS(SplitGEPOffsets, "kgpu-split-gep-offsets",
                "Constants behind the index", false, false)

FunctionPass *llvm::createSplitGEPOffsetsPass() { return new SplitGEPOffsets; }

/// Whether the last 32 bits of an index tell which element \p GEP leads to.
static bool isNear(const GetElementPtrInst &GEP) {
  return !GEP.getModule()->getNamedMetadata(KGPU::Mark::LargeBuffers) &&
         KGPU::isShortDistance(GEP);
}

/// Finds indexes with constants, and how many bytes those count.
static int64_t findConstants(GetElementPtrInst &GEP,
                             SmallVectorImpl<Index> &Found) {
  constexpr unsigned ConstantBits = 20;
  const DataLayout &DL = GEP.getModule()->getDataLayout();
  const Type *Width = DL.getIndexType(GEP.getType());
  uint64_t Bytes = 0;
  unsigned Operand = 0;
  for (auto I = gep_type_begin(GEP), E = gep_type_end(GEP); I != E; ++I) {
    Value *V = I.getOperand();
    ++Operand;
    if (I.isStruct() || isa<Constant>(V) || V->getType() != Width)
      continue;
    IndexOffset Sum = IndexOffset::of(*V, DL);
    const bool HasTerms =
        !Sum.Extension ||
        (*Sum.Extension == Instruction::SExt &&
         Sum.Variable->getType()->isIntegerTy(32) && isNear(GEP));
    if (HasTerms)
      Sum.Constant += KGPU::addConstants(*Sum.Variable, DL);
    // A large one could lead around the end of 32 bits.
    if (!Sum.Constant || !isInt<ConstantBits>(Sum.Constant))
      continue;
    Found.push_back({Operand, Sum, HasTerms});
    Bytes += Sum.Constant * DL.getTypeAllocSize(I.getIndexedType());
  }
  return Bytes;
}

Value *Index::createVariable(const GetElementPtrInst &GEP,
                             IRBuilderBase &B) const {
  Value *V = Sum.Variable;
  if (HasTerms)
    V = KGPU::addVariables(*V, GEP.getModule()->getDataLayout(), B);
  return Sum.Extension ? B.CreateCast(*Sum.Extension, V,
                                      GEP.getOperand(Operand)->getType())
                       : V;
}

/// What lies \p Bytes behind \p Start.
static Value *moveOn(GetElementPtrInst &Start, int64_t Bytes,
                     IRBuilderBase &B) {
  const DataLayout &DL = Start.getModule()->getDataLayout();
  Type *T = Start.getResultElementType();
  const int64_t Size = DL.getTypeAllocSize(T);
  const auto Move = [&](Type *Step, Value *From, int64_t Count) {
    return B.CreateGEP(
        Step, From,
        ConstantInt::getSigned(DL.getIndexType(Start.getType()), Count));
  };
  if (Size && Bytes % Size == 0)
    return Move(T, &Start, Bytes / Size);
  Type *BytePointer = B.getInt8PtrTy(Start.getAddressSpace());
  return B.CreateBitCast(
      Move(B.getInt8Ty(), B.CreateBitCast(&Start, BytePointer), Bytes),
      Start.getType());
}

static bool moveConstants(GetElementPtrInst &GEP,
                          const TargetTransformInfo &TTI) {
  SmallVector<Index, 2> Found;
  const int64_t Bytes = findConstants(GEP, Found);
  if (Found.empty() ||
      !TTI.isLegalAddressingMode(GEP.getResultElementType(), nullptr, Bytes,
                                 /*HasBaseReg=*/true, /*Scale=*/0,
                                 GEP.getAddressSpace()))
    return false;
  IRBuilder<> B(&GEP);
  auto *Start = cast<GetElementPtrInst>(GEP.clone());
  for (const Index &I : Found)
    Start->setOperand(I.Operand, I.createVariable(GEP, B));
  // The variable alone may lead out of the object.
  Start->setIsInBounds(false);
  B.Insert(Start);
  GEP.replaceAllUsesWith(moveOn(*Start, Bytes, B));
  RecursivelyDeleteTriviallyDeadInstructions(&GEP);
  return true;
}

bool SplitGEPOffsets::runOnFunction(Function &F) {
  const auto &TTI = getAnalysis<TargetTransformInfoWrapperPass>().getTTI(F);
  bool Changed = false;
  // Where nobody comes, a sum may be a term of itself.
  for (BasicBlock *Block : depth_first(&F))
    for (Instruction &I : make_early_inc_range(*Block))
      if (auto *GEP = dyn_cast<GetElementPtrInst>(&I);
          GEP && !GEP->getType()->isVectorTy())
        Changed |= moveConstants(*GEP, TTI);
  return Changed;
}
