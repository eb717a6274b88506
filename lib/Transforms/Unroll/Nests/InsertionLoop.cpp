//===- InsertionLoop.cpp - Insert into lists without early exit -----------===//

#include "Transforms/Unroll/Nests/InsertionLoop.h"
#include "Transforms/Arrays/ArrayShape.h"
#include "Transforms/Flow/SpeculativeLoads.h"
#include "llvm/ADT/SmallPtrSet.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/Analysis/ScalarEvolution.h"
#include "llvm/Analysis/ScalarEvolutionExpressions.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/Dominators.h"
#include "llvm/IR/Module.h"
#include "llvm/IR/PatternMatch.h"

using namespace llvm;
using namespace llvm::PatternMatch;
using KGPU::InsertionLoop;

namespace {
/// The address of an element: Base + Constant + Factor * Index bytes.
struct Place {
  const Value *Base = nullptr;
  int64_t Constant = 0, Factor = 0;

  bool operator==(const Place &Other) const {
    return Base && Base == Other.Base && Constant == Other.Constant &&
           Factor == Other.Factor;
  }
};
} // namespace

/// Returns no base if \p Address has other variable parts than \p Index.
static Place getPlace(Value &Address, const Value &Index,
                      const DataLayout &Layout) {
  KGPU::ArrayAccess A;
  const Value *Base = KGPU::findBase(&Address, A, Layout);
  return A.Variables.size() == 1 && A.Variables[0].Variable == &Index
             ? Place{Base, A.Constant, A.Variables[0].Factor}
             : Place();
}

static AllocaInst *getArray(const Instruction &Access) {
  return const_cast<AllocaInst *>(dyn_cast<AllocaInst>(
      getUnderlyingObject(getLoadStorePointerOperand(&Access))));
}

//===----------------------------------------------------------------------===//
// Matching
//===----------------------------------------------------------------------===//

bool InsertionLoop::matchBlocks() {
  Before = L->getLoopPreheader();
  Latch = L->getLoopLatch();
  Exit = L->getUniqueExitBlock();
  SmallVector<BasicBlock *, 2> Exiting;
  L->getExitingBlocks(Exiting);
  if (!L->isInnermost() || !Before || !Latch || !Exit || Exiting.size() != 2)
    return false;
  Test = Latch->getSinglePredecessor();
  if (!Test || !is_contained(Exiting, Test))
    return false;
  Bound = Exiting[Exiting[0] == Test];
  Join = Exit;
  Entry = Before;
  // If some elements are never compared, a branch leads around the loop.
  BasicBlock *Next = Exit->getSingleSuccessor(),
             *Guard = Before->getSinglePredecessor();
  if (Next && Guard && Exit->getFirstNonPHI() == Exit->getTerminator() &&
      Next->hasNPredecessors(2) && is_contained(predecessors(Next), Guard)) {
    Join = Next;
    Entry = Guard;
  }
  return L->getNumBlocks() == (Bound == Latch ? 2 : 3) &&
         isa<BranchInst>(Test->getTerminator()) &&
         isa<BranchInst>(Bound->getTerminator());
}

/// Finds the only variable that changes in the loop.
bool InsertionLoop::matchIndex() {
  Index = dyn_cast<PHINode>(&L->getHeader()->front());
  if (!Index || isa<PHINode>(Index->getNextNode()) ||
      !Index->getType()->isIntegerTy())
    return false;
  NextIndex = Index->getIncomingValueForBlock(Latch);
  Value *Difference;
  const bool IsSum =
      match(NextIndex, m_Add(m_Specific(Index), m_Value(Difference)));
  if (!IsSum &&
      !match(NextIndex, m_Sub(m_Specific(Index), m_Value(Difference))))
    return false;
  if (const auto *Number = dyn_cast<ConstantInt>(Difference))
    Step = IsSum ? Number->getSExtValue() : -Number->getSExtValue();
  return L->isLoopInvariant(Difference);
}

/// Whether \p Address is that of the element after \p Place.
bool InsertionLoop::isNext(Value &Address, Value &At) const {
  const DataLayout &Layout = Exit->getModule()->getDataLayout();
  Place Expected = getPlace(At, *Index, Layout);
  if (getPlace(Address, *NextIndex, Layout) == Expected)
    return true;
  Expected.Constant += Step * Expected.Factor;
  return Step && getPlace(Address, *Index, Layout) == Expected;
}

/// Whether \p Store and the stores of \p M access different members of the
/// elements.
bool InsertionLoop::isOtherMember(StoreInst &Store, const Move &M) const {
  const DataLayout &Layout = Exit->getModule()->getDataLayout();
  const Place A = getPlace(*Store.getPointerOperand(), *Index, Layout),
              B = getPlace(*M.Store->getPointerOperand(), *Index, Layout);
  if (!A.Factor || A.Base != B.Base || A.Factor != B.Factor)
    return false;
  const auto GetSize = [&](const StoreInst &Of) -> int64_t {
    return Layout.getTypeStoreSize(Of.getValueOperand()->getType());
  };
  const int64_t Stride = std::abs(A.Factor),
                Distance =
                    ((A.Constant - B.Constant) % Stride + Stride) % Stride;
  return Distance >= GetSize(*M.Store) && Stride - Distance >= GetSize(Store);
}

bool InsertionLoop::addMove(StoreInst &Store) {
  auto *Next = dyn_cast<LoadInst>(Store.getValueOperand());
  if (!Next || !L->contains(Next) ||
      !isNext(*Next->getPointerOperand(), *Store.getPointerOperand()) ||
      any_of(Moves, [&](const Move &M) {
        return getArray(*M.Store) == getArray(Store) &&
               !isOtherMember(Store, M);
      }))
    return false;
  Moves.push_back({Next, &Store});
  return true;
}

bool InsertionLoop::inserts(const Instruction &Access) const {
  return any_of(Moves, [&](const Move &M) { return M.Insert == &Access; });
}

bool InsertionLoop::movesElementsOf(const AllocaInst &Array) const {
  return any_of(Moves,
                [&](const Move &M) { return getArray(*M.Store) == &Array; });
}

/// Whether \p V is only used to compute the addresses of the new elements.
bool InsertionLoop::isOnlyAddress(const Value &V) const {
  return all_of(V.uses(), [&](const Use &U) {
    if (const auto *Store = dyn_cast<StoreInst>(U.getUser()))
      return U.getOperandNo() == StoreInst::getPointerOperandIndex() &&
             inserts(*Store);
    return isa<GetElementPtrInst, CastInst, BinaryOperator>(U.getUser()) &&
           isOnlyAddress(*U.getUser());
  });
}

/// Whether \p V is the index after the last element. It is often constant.
bool InsertionLoop::isLastIndex(Value &V, ScalarEvolution &SE) const {
  if (&V == (Bound == Latch ? NextIndex : Index))
    return true;
  const auto *Next = dyn_cast<SCEVAddRecExpr>(SE.getSCEV(NextIndex));
  const SCEV *Count = SE.getExitCount(L, Bound);
  return Bound == Latch && isa<ConstantInt>(V) && Next &&
         !isa<SCEVCouldNotCompute>(Count) &&
         Next->evaluateAtIteration(Count, SE) == SE.getSCEV(&V);
}

/// Finds the stores of the new elements, before any other access to memory.
bool InsertionLoop::findInsertions(ScalarEvolution &SE) {
  // They move above a branch around the loop, so no element may be loaded
  // between that branch and the loop.
  if (Entry != Before && any_of(*Before, [this](const Instruction &I) {
        const AllocaInst *Array =
            getLoadStorePointerOperand(&I) ? getArray(I) : nullptr;
        return Array && movesElementsOf(*Array);
      }))
    return false;
  const auto IsLastIndex = [&](const PHINode &Phi) {
    return Phi.getIncomingValueForBlock(Test) == Index &&
           isLastIndex(*Phi.getIncomingValueForBlock(Bound), SE);
  };
  for (PHINode &Phi : Exit->phis())
    if (Last || !IsLastIndex(Phi))
      return false;
    else
      Last = &Phi;
  if (Last && Join != Exit) {
    auto *Phi =
        Last->hasOneUse() ? dyn_cast<PHINode>(Last->user_back()) : nullptr;
    if (!Phi || Phi->getParent() != Join ||
        Phi->getIncomingValueForBlock(Entry) !=
            Index->getIncomingValueForBlock(Before))
      return false;
    Last = Phi;
  }
  if (!Last)
    return false;
  const DataLayout &Layout = Exit->getModule()->getDataLayout();
  unsigned Found = 0;
  for (Instruction &I : *Join) {
    if (Found == Moves.size())
      break;
    if (!I.mayReadOrWriteMemory())
      continue;
    auto *Store = dyn_cast<StoreInst>(&I);
    auto *M = Store
                  ? find_if(Moves,
                            [&](const Move &M) {
                              return !M.Insert &&
                                     getPlace(*Store->getPointerOperand(),
                                              *Last, Layout) ==
                                         getPlace(*M.Store->getPointerOperand(),
                                                  *Index, Layout);
                            })
                  : Moves.end();
    if (M == Moves.end() || !Store->isSimple() ||
        Store->getValueOperand()->getType() != M->Next->getType())
      return false;
    const auto *New = dyn_cast<Instruction>(Store->getValueOperand());
    if (New && (New->getParent() == Join || L->contains(New)))
      return false;
    M->Insert = Store;
    ++Found;
  }
  return Found == Moves.size() && isOnlyAddress(*Last);
}

/// Whether \p Store completes the exchange of a move: it stores the element
/// that the other store overwrites.
bool InsertionLoop::isExchange(StoreInst &Store) {
  auto *Value = dyn_cast<LoadInst>(Store.getValueOperand());
  return Value && any_of(Moves, [&](Move &M) {
           // Both elements are loaded before.
           const bool Found =
               getArray(*M.Store) == getArray(Store) && !M.Exchanges &&
               isSamePlace(*Value->getPointerOperand(), M) &&
               isNext(*Store.getPointerOperand(),
                      *M.Store->getPointerOperand()) &&
               (Value->getParent() == Test || Value->comesBefore(M.Store)) &&
               (M.Next->getParent() == Test || M.Next->comesBefore(&Store));
           M.Exchanges |= Found;
           return Found;
         });
}

/// Whether \p Address is where \p M stores.
bool InsertionLoop::isSamePlace(Value &Address, const Move &M) const {
  const DataLayout &Layout = Exit->getModule()->getDataLayout();
  return getPlace(Address, *Index, Layout) ==
         getPlace(*M.Store->getPointerOperand(), *Index, Layout);
}

bool InsertionLoop::isInsertion(ScalarEvolution &SE) {
  if (!matchBlocks() || !matchIndex())
    return false;
  SmallVector<LoadInst *, 4> Loads;
  SmallVector<StoreInst *, 4> Stores;
  for (BasicBlock *Block : L->blocks())
    for (Instruction &I : *Block) {
      if (auto *Store = dyn_cast<StoreInst>(&I)) {
        if (Block != Latch || !Store->isSimple() || !getArray(*Store))
          return false;
        if (!addMove(*Store))
          Stores.push_back(Store);
      } else if (auto *Load = dyn_cast<LoadInst>(&I)) {
        if (!Load->isSimple() || !getArray(*Load))
          return false;
        Loads.push_back(Load);
      } else if (!isa<PHINode>(I) && !I.isTerminator() &&
                 !isSafeToSpeculativelyExecute(&I)) {
        return false;
      }
    }
  if (Moves.empty())
    return false;
  if (Exit->phis().empty())
    return all_of(Stores,
                  [&](StoreInst *Store) { return isExchange(*Store); }) &&
           all_of(Moves, [](const Move &M) { return M.Exchanges; });
  // The loop may not read where the new element is now.
  return Stores.empty() &&
         all_of(Loads,
                [&](LoadInst *Load) {
                  return !movesElementsOf(*getArray(*Load)) ||
                         any_of(Moves, [&](const Move &M) {
                           return isNext(*Load->getPointerOperand(),
                                         *M.Store->getPointerOperand()) &&
                                  Load->getType() == M.Next->getType();
                         });
                }) &&
         findInsertions(SE);
}

//===----------------------------------------------------------------------===//
// Sorted elements
//===----------------------------------------------------------------------===//

/// Whether each iteration of the loop around this one inserts the next element,
/// beginning with the second one.
bool InsertionLoop::growsFromOne(ScalarEvolution &SE) const {
  const auto *Start = dyn_cast<SCEVAddRecExpr>(
      SE.getSCEV(Index->getIncomingValueForBlock(Before)));
  const auto *First =
      Start ? dyn_cast<SCEVConstant>(Start->getStart()) : nullptr;
  if (!Step || !First || Start->getLoop() != L->getParentLoop() ||
      !Start->isAffine() ||
      Start->getStepRecurrence(SE) != SE.getConstant(Start->getType(), -Step))
    return false;
  // From the first start, at most one element is visited.
  const auto *Branch = cast<BranchInst>(Bound->getTerminator());
  ICmpInst::Predicate Pred;
  Value *Compared;
  const APInt *Limit;
  if (!match(Branch->getCondition(),
             m_ICmp(Pred, m_Value(Compared), m_APInt(Limit))) ||
      (Compared != Index && Compared != NextIndex))
    return false;
  const unsigned Steps = (Bound != Latch) + (Compared == NextIndex);
  const APInt Value =
      First->getAPInt() +
      APInt(Limit->getBitWidth(), Steps * Step, /*isSigned=*/true);
  return ICmpInst::compare(Value, *Limit, Pred) !=
         L->contains(Branch->getSuccessor(0));
}

/// Whether the elements that the loop visits are always sorted.
bool InsertionLoop::isSorted(AllocaInst &Array, const LoopInfo &Loops,
                             ScalarEvolution &SE,
                             const DominatorTree &DT) const {
  KGPU::ArrayShape Shape;
  if (!Shape.collect(Array))
    return false;
  const Loop *Outer = L->getParentLoop();
  // Whether I may run between two runs of this loop.
  const auto IsBetween = [&](const Instruction &I) {
    return any_of(Loops, [&](const Loop *Outermost) {
      return Outermost->contains(L) && Outermost->contains(&I);
    });
  };
  // Copies of loops aren't reachable yet.
  const auto IsOwn = [&](const Instruction &Access) {
    return L->contains(&Access) || inserts(Access) ||
           !DT.isReachableFromEntry(Access.getParent());
  };
  // A list that was filled with equal elements before.
  const Value *Equal = nullptr;
  if (isa<Constant>(Index->getIncomingValueForBlock(Before)) &&
      (Shape.Fills.empty() || Shape.Accesses.empty()) &&
      none_of(Shape.Fills,
              [&](const KGPU::ArrayFill &Fill) {
                return IsBetween(*Fill.Access);
              }) &&
      all_of(Shape.Accesses, [&](const KGPU::ArrayAccess &A) {
        const auto *Store = dyn_cast<StoreInst>(A.Access);
        if (!Store || IsOwn(*Store))
          return true;
        const bool IsFirst = !Equal;
        if (IsFirst)
          Equal = Store->getValueOperand();
        return isa<Constant>(Equal) && Store->getValueOperand() == Equal &&
               !IsBetween(*Store);
      }))
    return true;
  // A sort that no other access to the array interrupts.
  return Outer && growsFromOne(SE) && Outer->getLoopLatch() &&
         DT.dominates(L->getHeader(), Outer->getLoopLatch()) &&
         none_of(Shape.Fills,
                 [&](const KGPU::ArrayFill &Fill) {
                   return Outer->contains(Fill.Access);
                 }) &&
         none_of(Shape.Accesses, [&](const KGPU::ArrayAccess &A) {
           return isa<StoreInst>(A.Access) && Outer->contains(A.Access) &&
                  !IsOwn(*A.Access);
         });
}

/// Returns the elements that the loop compares if they are sorted, otherwise
/// null.
const InsertionLoop::Move *
InsertionLoop::findSortedKeys(const LoopInfo &Loops, ScalarEvolution &SE,
                              const DominatorTree &DT) const {
  const auto *Branch = cast<BranchInst>(Test->getTerminator());
  auto *Compare = dyn_cast<CmpInst>(Branch->getCondition());
  if (!Compare || !Compare->hasOneUse())
    return nullptr;
  const auto *Keys = find_if(Moves, [&](const Move &M) {
    // The element may be loaded twice.
    const auto IsNext = [&](const Value *V) {
      const auto *Load = dyn_cast<LoadInst>(V);
      return Load && L->contains(Load) &&
             Load->getPointerOperand() == M.Next->getPointerOperand() &&
             Load->getType() == M.Next->getType();
    };
    Value *X = Compare->getOperand(0), *Y = Compare->getOperand(1);
    if (!IsNext(X))
      std::swap(X, Y);
    return IsNext(X) &&
           (M.Insert
                ? Y == M.Insert->getValueOperand()
                : isa<LoadInst>(Y) &&
                      isSamePlace(*cast<LoadInst>(Y)->getPointerOperand(), M));
  });
  if (Keys == Moves.end())
    return nullptr;
  // Elements that would be exchanged in both orders are never sorted: equal
  // ones, or NaN.
  const CmpInst::Predicate Pred = Branch->getSuccessor(0) == Latch
                                      ? Compare->getPredicate()
                                      : Compare->getInversePredicate();
  if (!CmpInst::isStrictPredicate(Pred) || CmpInst::isUnordered(Pred))
    return nullptr;
  return isSorted(*getArray(*Keys->Store), Loops, SE, DT) ? Keys : nullptr;
}

//===----------------------------------------------------------------------===//
// Rewriting
//===----------------------------------------------------------------------===//

/// Emits \p Address, of a new element, with \p NewIndex instead of \c Last.
Value *InsertionLoop::moveAddress(IRBuilder<> &B, Value &Address,
                                  Value &NewIndex) const {
  if (&Address == Last)
    return &NewIndex;
  auto *I = dyn_cast<Instruction>(&Address);
  if (!I || I->getParent() != Join)
    return &Address;
  SmallVector<Value *, 4> Operands;
  for (Value *Operand : I->operands())
    Operands.push_back(moveAddress(B, *Operand, NewIndex));
  Instruction *Copy = B.Insert(I->clone());
  for (const auto &Operand : enumerate(Operands))
    Copy->setOperand(Operand.index(), Operand.value());
  return Copy;
}

/// Inserts the new element before the loop, and exchanges it with those that
/// move.
void InsertionLoop::exchange(const Move &M) {
  Value *New = M.Insert->getValueOperand(),
        *Address = M.Insert->getPointerOperand();
  IRBuilder<> B(Entry->getTerminator());
  B.CreateAlignedStore(
      New, moveAddress(B, *Address, *Index->getIncomingValueForBlock(Before)),
      M.Insert->getAlign());
  B.SetInsertPoint(M.Store);
  Value *Moved = B.CreateAlignedLoad(
      New->getType(), M.Store->getPointerOperand(), M.Store->getAlign());
  B.SetInsertPoint(Latch->getTerminator());
  B.CreateAlignedStore(Moved, M.Next->getPointerOperand(), M.Next->getAlign());
  M.Insert->eraseFromParent();
}

void InsertionLoop::visitAll(const LoopInfo &Loops, ScalarEvolution &SE,
                             DominatorTree &DT) {
  const Move *Keys = findSortedKeys(Loops, SE, DT);
  SE.forgetTopmostLoop(L);
  auto *Branch = cast<BranchInst>(Test->getTerminator());
  Value *Condition = Branch->getCondition();
  if (Keys && Keys->Insert) {
    auto *Compare = cast<CmpInst>(Condition);
    Value *Address = Keys->Store->getPointerOperand();
    KGPU::hoistValue(*Address, *Compare, DT);
    Compare->replaceUsesOfWith(
        Keys->Insert->getValueOperand(),
        IRBuilder<>(Compare).CreateAlignedLoad(Keys->Next->getType(), Address,
                                               Keys->Store->getAlign()));
  }
  IRBuilder<> B(Branch);
  Value *Exchanges =
      Branch->getSuccessor(0) == Latch ? Condition : B.CreateNot(Condition);
  if (!Keys) {
    PHINode *StillMoves = IRBuilder<>(Index).CreatePHI(B.getInt1Ty(), 2);
    Exchanges = B.CreateLogicalAnd(StillMoves, Exchanges);
    StillMoves->addIncoming(B.getTrue(), Before);
    StillMoves->addIncoming(Exchanges, Latch);
  }
  for (const Move &M : Moves)
    if (M.Insert)
      exchange(M);
  for (Instruction &I : *Latch)
    if (auto *Store = dyn_cast<StoreInst>(&I)) {
      B.SetInsertPoint(Store);
      Value *New = Store->getValueOperand();
      Store->setOperand(
          0, B.CreateSelect(Exchanges, New,
                            B.CreateAlignedLoad(New->getType(),
                                                Store->getPointerOperand(),
                                                Store->getAlign())));
    }
  Exit->removePredecessor(Test, /*KeepOneInputPHIs=*/true);
  B.SetInsertPoint(Branch);
  B.CreateBr(Latch);
  Branch->eraseFromParent();
  DT.deleteEdge(Test, Exit);
}
