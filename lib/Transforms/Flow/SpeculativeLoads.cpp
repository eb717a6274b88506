//===- SpeculativeLoads.cpp - What lanes may do without need (speculation) ===//

#include "Transforms/Flow/SpeculativeLoads.h"
#include "IR/AddressSpaces.h"
#include "IR/Intrinsics/InstructionQueries.h"
#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "IR/Metadata/NamedSpaces.h"
#include "llvm/ADT/SmallPtrSet.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/Dominators.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/Operator.h"

using namespace llvm;

/// Instructions to look at on either side of a branch.
static constexpr unsigned FarthestAccess = 256;

bool KGPU::isSpeculatable(const Instruction &I) {
  if (I.mayReadOrWriteMemory() || isSharedInstruction(I) ||
      I.getType()->isVoidTy())
    return false;
  if (isSafeToSpeculativelyExecute(&I))
    return true;
  // Stock passes keep those that aren't cheap.
  const auto *Call = dyn_cast<CallInst>(&I);
  return Call && getIntrinsicID(I) && !Call->isConvergent() &&
         Call->doesNotThrow();
}

// Local memory answers soon, and to choose its addresses takes as long as a
// branch.
bool KGPU::canSubstituteAddress(const LoadInst &Load) {
  return Load.isSimple() &&
         getMemorySpace(*Load.getModule(), Load.getPointerAddressSpace()) ==
             GLOBAL_ADDR_SPACE;
}

static const GEPOperator *getElement(const Value *Pointer) {
  const auto *GEP = dyn_cast<GEPOperator>(Pointer);
  return GEP && GEP->getNumIndices() == 1 ? GEP : nullptr;
}

/// Whether both point to elements of the same array.
static bool haveSameBase(const Value *A, const Value *B) {
  const GEPOperator *X = getElement(A), *Y = getElement(B);
  return X && Y && X->getPointerOperand() == Y->getPointerOperand() &&
         X->getSourceElementType() == Y->getSourceElementType() &&
         X->getOperand(1)->getType() == Y->getOperand(1)->getType();
}

namespace {

/// Looks for the access whose address is the best one for a load.
class Search {
public:
  Search(const LoadInst &Load, BranchInst &Branch, const DominatorTree &DT)
      : Load(Load), Branch(Branch), DT(DT),
        DL(Load.getModule()->getDataLayout()) {}

  void lookBefore();
  void lookBehind(BasicBlock *End);
  Value *getBest() const { return Best; }

private:
  /// False when there is no need to look further.
  bool visit(Instruction &I);
  bool mayBeEarlier(const Value &V, unsigned &Steps) const;

  const LoadInst &Load;
  BranchInst &Branch;
  const DominatorTree &DT;
  const DataLayout &DL;
  Value *Best = nullptr;
  unsigned Left = FarthestAccess;
};

} // namespace

/// Whether \p V is known in front of the branch, or can be computed there.
bool Search::mayBeEarlier(const Value &V, unsigned &Steps) const {
  constexpr unsigned MostSteps = 6;
  const auto *I = dyn_cast<Instruction>(&V);
  if (!I || DT.dominates(I, &Branch))
    return true;
  return Steps++ < MostSteps && !isa<PHINode>(I) &&
         !I->mayReadOrWriteMemory() && isSafeToSpeculativelyExecute(I) &&
         DT.dominates(Branch.getParent(), I->getParent()) &&
         all_of(I->operands(),
                [&](const Value *Of) { return mayBeEarlier(*Of, Steps); });
}

bool Search::visit(Instruction &I) {
  if (!Left)
    return false;
  --Left;
  Value *Pointer = getLoadStorePointerOperand(&I);
  if (!Pointer || I.isVolatile() || I.isAtomic() ||
      getLoadStoreAddressSpace(&I) != Load.getPointerAddressSpace() ||
      DL.getTypeStoreSize(getLoadStoreType(&I)) <
          DL.getTypeStoreSize(Load.getType()) ||
      getLoadStoreAlignment(&I) < Load.getAlign())
    return true;
  const bool IsSame = haveSameBase(Pointer, Load.getPointerOperand());
  unsigned Steps = 0;
  if ((!IsSame && Best) || !mayBeEarlier(*Pointer, Steps))
    return true;
  Best = Pointer;
  // One that is chosen itself would have to be waited for.
  return !IsSame || isa<SelectInst>(getElement(Pointer)->getOperand(1));
}

void Search::lookBefore() {
  for (const DomTreeNode *Node = DT.getNode(Branch.getParent()); Node;
       Node = Node->getIDom())
    for (Instruction &I : reverse(*Node->getBlock()))
      if (!visit(I))
        return;
}

/// Where all lanes meet again that part behind \p Block; null if they may not.
static BasicBlock *getNextMeeting(BasicBlock &Block) {
  const auto *Branch = dyn_cast<BranchInst>(Block.getTerminator());
  if (!Branch || Branch->isUnconditional())
    return Block.getSingleSuccessor();
  BasicBlock *A = Branch->getSuccessor(0), *B = Branch->getSuccessor(1);
  const auto PassesTo = [](const BasicBlock *Arm, const BasicBlock *End) {
    return Arm == End || (Arm->getSingleSuccessor() == End &&
                          isGuaranteedToTransferExecutionToSuccessor(Arm));
  };
  for (BasicBlock *End : {A, B, A->getSingleSuccessor()})
    if (End && PassesTo(A, End) && PassesTo(B, End))
      return End;
  return nullptr;
}

void Search::lookBehind(BasicBlock *End) {
  Left = FarthestAccess;
  SmallPtrSet<const BasicBlock *, 16> Seen;
  // Not in the next iteration of a loop: addresses would be others.
  for (BasicBlock *Block = End; Block && Seen.insert(Block).second &&
                                !DT.dominates(Block, Branch.getParent());
       Block = getNextMeeting(*Block))
    for (Instruction &I : *Block)
      if (!visit(I) || !isGuaranteedToTransferExecutionToSuccessor(&I))
        return;
}

/// Moves what \p V needs in front of \p Branch.
static void computeEarlier(Value &V, BranchInst &Branch,
                           const DominatorTree &DT) {
  auto *I = dyn_cast<Instruction>(&V);
  if (!I || DT.dominates(I, &Branch))
    return;
  for (Value *Of : I->operands())
    computeEarlier(*Of, Branch, DT);
  I->moveBefore(&Branch);
}

Value *KGPU::findReachedAddress(const LoadInst &Load, BranchInst &Branch,
                                BasicBlock &End, const DominatorTree &DT) {
  Search S(Load, Branch, DT);
  S.lookBefore();
  if (!S.getBest() || !haveSameBase(S.getBest(), Load.getPointerOperand()))
    S.lookBehind(&End);
  if (Value *Best = S.getBest()) {
    computeEarlier(*Best, Branch, DT);
    return Best;
  }
  return nullptr;
}

void KGPU::readElsewhere(LoadInst &Load, Value &IsAsked, bool Answer,
                         Value &Other) {
  IRBuilder<> B(&Load);
  const auto Choose = [&](Value *Own, Value *Else) {
    return Answer ? B.CreateSelect(&IsAsked, Own, Else)
                  : B.CreateSelect(&IsAsked, Else, Own);
  };
  Value *Own = Load.getPointerOperand(), *Address;
  if (haveSameBase(Own, &Other)) {
    auto &To = cast<GEPOperator>(*Own), &From = cast<GEPOperator>(Other);
    Value *Index = Choose(To.getOperand(1), From.getOperand(1));
    Address = To.isInBounds() && From.isInBounds()
                  ? B.CreateInBoundsGEP(To.getSourceElementType(),
                                        To.getPointerOperand(), Index)
                  : B.CreateGEP(To.getSourceElementType(),
                                To.getPointerOperand(), Index);
  } else {
    Address = Choose(Own, B.CreatePointerCast(&Other, Own->getType()));
    // What the load brings from there doesn't count, but passes see it.
    if (auto *Object = dyn_cast<Argument>(getUnderlyingObject(&Other))) {
      Object->removeAttr(Attribute::WriteOnly);
      Object->removeAttr(Attribute::ReadNone);
    }
  }
  Load.setOperand(LoadInst::getPointerOperandIndex(), Address);
  Load.dropUndefImplyingAttrsAndUnknownMetadata({LLVMContext::MD_tbaa,
                                                 LLVMContext::MD_alias_scope,
                                                 LLVMContext::MD_noalias});
}
