//===- SplitGEPOffsets.cpp - Split constant offsets off GEP indexes -------===//
//
// Moves constants from the indexes of a GEP to a second one:
//
//   gep %a, (sext (add nsw %x, 5))   =>   gep (gep %a, (sext %x)), 5
//
// Selection can fold the second GEP into the offset of the access, and adjacent
// accesses can share the first one. Constants that are too large for such an
// offset stay.
//
// Without this, real programs run 1 % longer, and a matrix-vector product runs
// 40 % longer.
//
//===----------------------------------------------------------------------===//

#include "Analysis/IndexOffsets.h"
#include "Analysis/PointerOffset.h"
#include "IR/Metadata/Marks.h"
#include "Passes.h"
#include "Support/CFGAnalyses.h"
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
    KGPU::setPreservesCFG(AU);
  }
  bool runOnFunction(Function &F) override;
};

/// An operand of a GEP that contains a constant.
struct Index {
  unsigned Operand;
  IndexOffset Offset;
  /// Whether the offset includes constants from inside the variable. That is
  /// legal if overflow of the variable doesn't matter.
  bool IncludesVariable;

  /// Creates the index without its constants.
  Value *createVariable(const GetElementPtrInst &GEP, IRBuilderBase &B) const;
};

} // namespace

char SplitGEPOffsets::ID;
INITIALIZE_PASS(SplitGEPOffsets, "kgpu-split-gep-offsets",
                "Split constant offsets off GEP indexes", false, false)

FunctionPass *llvm::createSplitGEPOffsetsPass() { return new SplitGEPOffsets; }

/// Whether the low 32 bits of its index determine which element \p GEP points
/// to, so that 32-bit arithmetic may overflow.
static bool hasNarrowIndex(const GetElementPtrInst &GEP) {
  return !GEP.getModule()->getNamedMetadata(KGPU::Mark::LargeBuffers) &&
         KGPU::hasNarrowOffset(GEP);
}

/// Finds the indexes with constants. Returns the sum of these constants in
/// bytes.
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
    IndexOffset Offset = IndexOffset::of(*V, DL);
    const bool IncludesVariable =
        !Offset.Extension ||
        (*Offset.Extension == Instruction::SExt &&
         Offset.Variable->getType()->isIntegerTy(32) && hasNarrowIndex(GEP)) ||
        (*Offset.Extension == Instruction::ZExt &&
         KGPU::canZeroExtendShiftedSum(*Offset.Variable, DL));
    if (IncludesVariable)
      Offset.Constant += KGPU::addConstants(*Offset.Variable, DL);
    // The address could wrap around at 32 bits with a large constant.
    if (!Offset.Constant || !isInt<ConstantBits>(Offset.Constant))
      continue;
    Found.push_back({Operand, Offset, IncludesVariable});
    Bytes += Offset.Constant * DL.getTypeAllocSize(I.getIndexedType());
  }
  return Bytes;
}

Value *Index::createVariable(const GetElementPtrInst &GEP,
                             IRBuilderBase &B) const {
  Value *V = Offset.Variable;
  if (IncludesVariable)
    V = KGPU::addVariables(*V, GEP.getModule()->getDataLayout(), B);
  return Offset.Extension ? B.CreateCast(*Offset.Extension, V,
                                         GEP.getOperand(Operand)->getType())
                          : V;
}

/// Adds \p Bytes to \p Base, as a number of elements if possible.
static Value *createOffset(GetElementPtrInst &Base, int64_t Bytes,
                           IRBuilderBase &B) {
  const DataLayout &DL = Base.getModule()->getDataLayout();
  Type *T = Base.getResultElementType();
  const int64_t Size = DL.getTypeAllocSize(T);
  const auto CreateGEP = [&](Type *Element, Value *Pointer, int64_t Index) {
    return B.CreateGEP(
        Element, Pointer,
        ConstantInt::getSigned(DL.getIndexType(Base.getType()), Index));
  };
  if (Size && Bytes % Size == 0)
    return CreateGEP(T, &Base, Bytes / Size);
  Type *BytePointer = B.getInt8PtrTy(Base.getAddressSpace());
  return B.CreateBitCast(
      CreateGEP(B.getInt8Ty(), B.CreateBitCast(&Base, BytePointer), Bytes),
      Base.getType());
}

static bool splitConstants(GetElementPtrInst &GEP,
                           const TargetTransformInfo &TTI) {
  SmallVector<Index, 2> Found;
  const int64_t Bytes = findConstants(GEP, Found);
  if (Found.empty() ||
      !TTI.isLegalAddressingMode(GEP.getResultElementType(), nullptr, Bytes,
                                 /*HasBaseReg=*/true, /*Scale=*/0,
                                 GEP.getAddressSpace()))
    return false;
  IRBuilder<> B(&GEP);
  auto *Base = cast<GetElementPtrInst>(GEP.clone());
  for (const Index &I : Found)
    Base->setOperand(I.Operand, I.createVariable(GEP, B));
  // Without its constant, the address may be out of bounds.
  Base->setIsInBounds(false);
  B.Insert(Base);
  GEP.replaceAllUsesWith(createOffset(*Base, Bytes, B));
  RecursivelyDeleteTriviallyDeadInstructions(&GEP);
  return true;
}

bool SplitGEPOffsets::runOnFunction(Function &F) {
  const auto &TTI = getAnalysis<TargetTransformInfoWrapperPass>().getTTI(F);
  bool Changed = false;
  // Only reachable blocks: in others, an add may be its own operand.
  for (BasicBlock *Block : depth_first(&F))
    for (Instruction &I : make_early_inc_range(*Block))
      if (auto *GEP = dyn_cast<GetElementPtrInst>(&I);
          GEP && !GEP->getType()->isVectorTy())
        Changed |= splitConstants(*GEP, TTI);
  return Changed;
}
