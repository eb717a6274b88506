//===- SpeculativeLoads.cpp - Speculate loads from safe addresses ---------===//

#include "Transforms/Flow/SpeculativeLoads.h"
#include "IR/AddressSpaces.h"
#include "IR/Intrinsics/InstructionQueries.h"
#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "IR/Metadata/NamedSpaces.h"
#include "llvm/ADT/Sequence.h"
#include "llvm/ADT/SmallPtrSet.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/Dominators.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/Operator.h"

using namespace llvm;

/// The number of instructions to search on either side of a branch.
static constexpr unsigned MaxDistance = 256;

bool KGPU::loadsFixedConstant(const Instruction &I) {
  const auto *Load = dyn_cast<LoadInst>(&I);
  return Load && Load->isSimple() &&
         isConstantSpace(*I.getModule(), Load->getPointerAddressSpace()) &&
         !isa<GEPOperator>(
             Load->getPointerOperand()->stripInBoundsConstantOffsets());
}

bool KGPU::isSpeculatable(const Instruction &I) {
  if (I.mayReadOrWriteMemory() || isSharedInstruction(I) ||
      I.getType()->isVoidTy())
    return false;
  if (isSafeToSpeculativelyExecute(&I))
    return true;
  // Intrinsics that aren't cheap lack the attribute speculatable, since LLVM's
  // own passes would speculate them everywhere.
  const auto *Call = dyn_cast<CallInst>(&I);
  return Call && getIntrinsicID(I) && !Call->isConvergent() &&
         Call->doesNotThrow();
}

// Local memory has a short latency, and selecting its address takes as long as
// a branch.
bool KGPU::canSubstituteAddress(const LoadInst &Load) {
  return Load.isSimple() &&
         getMemorySpace(*Load.getModule(), Load.getPointerAddressSpace()) ==
             GLOBAL_ADDR_SPACE;
}

static const GEPOperator *getArrayElement(const Value *Pointer) {
  const auto *GEP = dyn_cast<GEPOperator>(Pointer);
  return GEP && GEP->getNumIndices() == 1 ? GEP : nullptr;
}

/// Whether both point to elements of the same array.
static bool haveSameBase(const Value *A, const Value *B) {
  const GEPOperator *X = getArrayElement(A), *Y = getArrayElement(B);
  return X && Y && X->getPointerOperand() == Y->getPointerOperand() &&
         X->getSourceElementType() == Y->getSourceElementType() &&
         X->getOperand(1)->getType() == Y->getOperand(1)->getType();
}

namespace {

/// Searches for the access with the best substitute for a load's address.
class AddressSearch {
public:
  AddressSearch(const LoadInst &Load, Instruction &Branch,
                const DominatorTree &DT)
      : Load(Load), Branch(Branch), DT(DT),
        DL(Load.getModule()->getDataLayout()) {}

  void searchBefore();
  void searchAfter(BasicBlock *Join);
  Value *getBest() const { return Best; }

private:
  /// Returns false to end the search.
  bool visit(Instruction &I);
  bool canHoist(const Value &V, unsigned &NumHoisted) const;

  const LoadInst &Load;
  Instruction &Branch;
  const DominatorTree &DT;
  const DataLayout &DL;
  Value *Best = nullptr;
  unsigned Remaining = MaxDistance;
};

} // namespace

/// Whether \p V is available before the branch, or can be hoisted there.
bool AddressSearch::canHoist(const Value &V, unsigned &NumHoisted) const {
  constexpr unsigned MaxHoisted = 6;
  const auto *I = dyn_cast<Instruction>(&V);
  if (!I || DT.dominates(I, &Branch))
    return true;
  return NumHoisted++ < MaxHoisted && !isa<PHINode>(I) &&
         !I->mayReadOrWriteMemory() && isSafeToSpeculativelyExecute(I) &&
         DT.dominates(Branch.getParent(), I->getParent()) &&
         all_of(I->operands(),
                [&](const Value *Of) { return canHoist(*Of, NumHoisted); });
}

bool AddressSearch::visit(Instruction &I) {
  if (!Remaining)
    return false;
  --Remaining;
  Value *Pointer = getLoadStorePointerOperand(&I);
  if (!Pointer || I.isVolatile() || I.isAtomic() ||
      getLoadStoreAddressSpace(&I) != Load.getPointerAddressSpace() ||
      DL.getTypeStoreSize(getLoadStoreType(&I)) <
          DL.getTypeStoreSize(Load.getType()) ||
      getLoadStoreAlignment(&I) < Load.getAlign())
    return true;
  const bool IsSame = haveSameBase(Pointer, Load.getPointerOperand());
  unsigned NumHoisted = 0;
  if ((!IsSame && Best) || !canHoist(*Pointer, NumHoisted))
    return true;
  Best = Pointer;
  // An index that is a select itself would have to be waited for.
  return !IsSame || isa<SelectInst>(getArrayElement(Pointer)->getOperand(1));
}

void AddressSearch::searchBefore() {
  for (const DomTreeNode *Node = DT.getNode(Branch.getParent()); Node;
       Node = Node->getIDom())
    for (Instruction &I : reverse(*Node->getBlock()))
      if (!visit(I))
        return;
}

/// The block in which all lanes that execute \p Block join after it. Returns
/// null if they may not.
static BasicBlock *getJoin(BasicBlock &Block) {
  const auto *Branch = dyn_cast<BranchInst>(Block.getTerminator());
  if (!Branch || Branch->isUnconditional())
    return Block.getSingleSuccessor();
  BasicBlock *A = Branch->getSuccessor(0), *B = Branch->getSuccessor(1);
  const auto Reaches = [](const BasicBlock *Arm, const BasicBlock *Join) {
    return Arm == Join || (Arm->getSingleSuccessor() == Join &&
                           isGuaranteedToTransferExecutionToSuccessor(Arm));
  };
  for (BasicBlock *Join : {A, B, A->getSingleSuccessor()})
    if (Join && Reaches(A, Join) && Reaches(B, Join))
      return Join;
  return nullptr;
}

void AddressSearch::searchAfter(BasicBlock *Join) {
  Remaining = MaxDistance;
  SmallPtrSet<const BasicBlock *, 16> Seen;
  // Stops at the next iteration of a loop, in which addresses would be others.
  for (BasicBlock *Block = Join; Block && Seen.insert(Block).second &&
                                 !DT.dominates(Block, Branch.getParent());
       Block = getJoin(*Block))
    for (Instruction &I : *Block)
      if (!visit(I) || !isGuaranteedToTransferExecutionToSuccessor(&I))
        return;
}

void KGPU::hoistValue(Value &V, Instruction &To, const DominatorTree &DT) {
  auto *I = dyn_cast<Instruction>(&V);
  if (!I || DT.dominates(I, &To))
    return;
  for (Value *Of : I->operands())
    hoistValue(*Of, To, DT);
  I->moveBefore(&To);
}

/// Finds an address that all lanes access after \p L, and hoists its
/// computation above the loop.
static Value *findAddressAfter(const Loop &L, const LoadInst &Load,
                               const DominatorTree &DT) {
  BasicBlock *Before = L.getLoopPreheader(), *After = L.getUniqueExitBlock();
  if (!Before || !After)
    return nullptr;
  Instruction &Position = *Before->getTerminator();
  AddressSearch S(Load, Position, DT);
  S.searchAfter(After);
  if (Value *Best = S.getBest())
    KGPU::hoistValue(*Best, Position, DT);
  return S.getBest();
}

Value *KGPU::findAccessedAddress(const LoadInst &Load, Instruction &Branch,
                                 BasicBlock &Join, const DominatorTree &DT,
                                 const Loop *L) {
  AddressSearch S(Load, Branch, DT);
  S.searchBefore();
  if (!S.getBest() || !haveSameBase(S.getBest(), Load.getPointerOperand()))
    S.searchAfter(&Join);
  if (Value *Best = S.getBest()) {
    hoistValue(*Best, Branch, DT);
    return Best;
  }
  for (; L; L = L->getParentLoop())
    if (Value *Address = findAddressAfter(*L, Load, DT))
      return Address;
  return nullptr;
}

/// The indexes of \p Pointer, and the first base, to which they apply.
static std::pair<const Value *, SmallVector<const Value *, 4>>
getIndexes(const Value *Pointer) {
  SmallVector<const Value *, 4> Indexes;
  while (const auto *GEP = dyn_cast<GEPOperator>(Pointer)) {
    // The first index of an outer GEP has to be 0 to be left out.
    if (!Indexes.empty()) {
      const auto *First = dyn_cast<ConstantInt>(Indexes.front());
      if (!First || !First->isZero())
        break;
      Indexes.erase(Indexes.begin());
    }
    Indexes.insert(Indexes.begin(), GEP->idx_begin(), GEP->idx_end());
    Pointer = GEP->getPointerOperand();
  }
  return {Pointer, Indexes};
}

/// Whether \p A and \p B are the same if \p X equals \p Y.
static bool isSameIfEqual(const Value &A, const Value &B, const Value &X,
                          const Value &Y, unsigned MaxDepth) {
  if (&A == &B || (&A == &X && &B == &Y) || (&A == &Y && &B == &X))
    return true;
  const auto *I = dyn_cast<Instruction>(&A), *J = dyn_cast<Instruction>(&B);
  return I && J && MaxDepth && isa<BinaryOperator, CastInst>(I) &&
         I->isSameOperationAs(J) &&
         all_of(seq(0u, I->getNumOperands()), [&](unsigned N) {
           return isSameIfEqual(*I->getOperand(N), *J->getOperand(N), X, Y,
                                MaxDepth - 1);
         });
}

bool KGPU::isAccessedIfEqual(const LoadInst &Load, const Value &X,
                             const Value &Y, Instruction &Branch,
                             const DominatorTree &DT) {
  constexpr unsigned MaxDepth = 4;
  const auto [Base, Indexes] = getIndexes(Load.getPointerOperand());
  const auto IsSame = [&, &Base = Base, &Indexes = Indexes](Instruction &I) {
    const Value *Pointer = getLoadStorePointerOperand(&I);
    if (!Pointer || I.isVolatile() || I.isAtomic() ||
        getLoadStoreType(&I) != Load.getType())
      return false;
    const auto [OtherBase, OtherIndexes] = getIndexes(Pointer);
    return OtherBase == Base && OtherIndexes.size() == Indexes.size() &&
           all_of(zip(Indexes, OtherIndexes), [&](const auto &Both) {
             return isSameIfEqual(*std::get<0>(Both), *std::get<1>(Both), X, Y,
                                  MaxDepth);
           });
  };
  unsigned Remaining = MaxDistance;
  for (const DomTreeNode *Node = DT.getNode(Branch.getParent()); Node;
       Node = Node->getIDom())
    for (Instruction &I : reverse(*Node->getBlock())) {
      if (IsSame(I))
        return true;
      if (!--Remaining)
        return false;
    }
  return false;
}

void KGPU::substituteAddress(LoadInst &Load, Value &Condition, bool NeededIf,
                             Value &Other) {
  IRBuilder<> B(&Load);
  const auto Select = [&](Value *Original, Value *Substitute) {
    return NeededIf ? B.CreateSelect(&Condition, Original, Substitute)
                    : B.CreateSelect(&Condition, Substitute, Original);
  };
  Value *Original = Load.getPointerOperand(), *Address;
  if (haveSameBase(Original, &Other)) {
    auto &To = cast<GEPOperator>(*Original), &From = cast<GEPOperator>(Other);
    Value *Index = Select(To.getOperand(1), From.getOperand(1));
    Address = To.isInBounds() && From.isInBounds()
                  ? B.CreateInBoundsGEP(To.getSourceElementType(),
                                        To.getPointerOperand(), Index)
                  : B.CreateGEP(To.getSourceElementType(),
                                To.getPointerOperand(), Index);
  } else {
    Address =
        Select(Original, B.CreatePointerCast(&Other, Original->getType()));
    // The loaded value isn't used there, but attributes still have to allow the
    // access.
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
