//===- PackedCounters.cpp - Pack private counters into a word (SWAR) ------===//

#include "Transforms/Arrays/PackedCounters.h"
#include "llvm/ADT/PostOrderIterator.h"
#include "llvm/Analysis/AssumptionCache.h"
#include "llvm/Analysis/CFG.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/Analysis/ScalarEvolution.h"
#include "llvm/Analysis/TargetLibraryInfo.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/Dominators.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/IntrinsicInst.h"
#include "llvm/Support/KnownBits.h"
#include "llvm/Support/MathExtras.h"

using namespace llvm;
using namespace llvm::KGPU;

static constexpr unsigned WordBits = 32;

namespace {

/// How often a lane can execute an instruction.
class ExecutionCounts {
public:
  ExecutionCounts(Function &F, const DominatorTree &Tree)
      : Tree(Tree), Loops(Tree), Assumptions(F), Library(Names),
        Evolution(F, Library, Assumptions, const_cast<DominatorTree &>(Tree),
                  Loops) {
    const ReversePostOrderTraversal<const Function *> Order(&F);
    IsReducible = !containsIrreducibleCFG<const BasicBlock *>(Order, Loops);
  }

  /// Returns an upper bound since the last of \p Resets, or a very large number
  /// if there is none.
  uint64_t count(const Instruction &I, ArrayRef<ArrayFill> Resets);

private:
  const DominatorTree &Tree;
  LoopInfo Loops;
  AssumptionCache Assumptions;
  TargetLibraryInfoImpl Names;
  TargetLibraryInfo Library;
  ScalarEvolution Evolution;
  bool IsReducible;
};

} // namespace

uint64_t ExecutionCounts::count(const Instruction &I,
                                ArrayRef<ArrayFill> Resets) {
  if (!IsReducible)
    return UINT64_MAX;
  uint64_t Number = 1;
  for (const Loop *L = Loops.getLoopFor(I.getParent()); L;
       L = L->getParentLoop()) {
    // Each iteration resets the counters.
    if (any_of(Resets, [&](const ArrayFill &Reset) {
          return L->contains(Reset.Access) && Tree.dominates(Reset.Access, &I);
        }))
      break;
    const unsigned MaxTripCount = Evolution.getSmallConstantMaxTripCount(L);
    Number = SaturatingMultiply<uint64_t>(Number, MaxTripCount ? MaxTripCount
                                                               : UINT64_MAX);
  }
  return Number;
}

/// If \p Store increments an element, returns the value that it adds; null
/// otherwise.
static const Use *findIncrement(const StoreInst &Store) {
  constexpr unsigned MaxDistance = 64;
  const auto *Add = dyn_cast<BinaryOperator>(Store.getValueOperand());
  if (!Add || Add->getOpcode() != Instruction::Add)
    return nullptr;
  for (const unsigned Number : {0, 1}) {
    const auto *Load = dyn_cast<LoadInst>(Add->getOperand(Number));
    if (!Load || Load->getPointerOperand() != Store.getPointerOperand())
      continue;
    // No other instruction may write to memory in between.
    const Instruction *I = Store.getPrevNode();
    for (unsigned Distance = 0;
         I && I != Load && !I->mayWriteToMemory() && Distance != MaxDistance;
         ++Distance)
      I = I->getPrevNode();
    if (I == Load)
      return &Add->getOperandUse(1 - Number);
  }
  return nullptr;
}

/// Finds an upper bound of all elements. Returns false if the array isn't only
/// used as counters, or if packing isn't profitable.
bool PackedCounters::findLimit(uint64_t &Limit) {
  const DataLayout &Layout =
      Shape.Accesses[0].Access->getModule()->getDataLayout();
  uint64_t MaxConstant = 0;
  bool HasVariableLoad = false;
  for (const ArrayAccess &A : Shape.Accesses) {
    const auto *Store = dyn_cast<StoreInst>(A.Access);
    if (!Store) {
      HasVariableLoad |= !A.Variables.empty();
      continue;
    }
    if (const auto *Written = dyn_cast<ConstantInt>(Store->getValueOperand())) {
      MaxConstant = std::max(MaxConstant, Written->getZExtValue());
      continue;
    }
    const Use *Increment = findIncrement(*Store);
    if (!Increment)
      return false;
    Increments[Store] = Increment;
  }
  // Not profitable without loads at variable indexes, since stores don't wait
  // for memory.
  if (!HasVariableLoad)
    return false;
  ExecutionCounts All(*Shape.Accesses[0].Access->getFunction(), Tree);
  Limit = MaxConstant;
  for (const auto &[Store, Increment] : Increments)
    Limit = SaturatingMultiplyAdd(
        All.count(*Store, Shape.Fills),
        computeKnownBits(*Increment, Layout).getMaxValue().getZExtValue(),
        Limit);
  return true;
}

bool PackedCounters::canPack() {
  Type *Element = Shape.Accesses[0].getType();
  uint64_t Limit;
  if (!Element->isIntegerTy() || Count < 2 || Count > WordBits ||
      !Shape.hasOnlyZeroFills() ||
      any_of(Shape.Accesses,
             [&](const ArrayAccess &A) { return A.getType() != Element; }) ||
      !findLimit(Limit))
    return false;
  // A power of two allows to compute the position of a counter by a shift.
  const unsigned MinBits = Log2_64(Limit | 1) + 1;
  CounterBits = PowerOf2Ceil(MinBits);
  if (Count * CounterBits > WordBits)
    CounterBits = MinBits;
  return Count * CounterBits <= WordBits &&
         MinBits <= Element->getIntegerBitWidth();
}

void PackedCounters::replaceAccess(const ArrayAccess &A, AllocaInst &Word) {
  IRBuilder<> B(A.Access);
  Type *Element = A.getType(), *Int = B.getInt32Ty();
  Value *Shift =
      B.CreateMul(createIndex(B, A, Element->getIntegerBitWidth() / 8),
                  B.getInt32(CounterBits));
  Value *Mask = B.getInt32((1u << CounterBits) - 1),
        *All = B.CreateLoad(Int, &Word);
  auto *Store = dyn_cast<StoreInst>(A.Access);
  if (!Store) {
    A.Access->replaceAllUsesWith(B.CreateZExtOrTrunc(
        B.CreateAnd(B.CreateLShr(All, Shift), Mask), Element));
    return;
  }
  const Use *Increment = Increments.lookup(Store);
  Value *Data = Increment ? *Increment : Store->getValueOperand();
  if (!Increment)
    All = B.CreateAnd(All, B.CreateNot(B.CreateShl(Mask, Shift)));
  Data = B.CreateShl(B.CreateZExtOrTrunc(Data, Int), Shift);
  B.CreateStore(B.CreateAdd(All, Data), &Word);
}

AllocaInst *PackedCounters::create(AllocaInst &Array) {
  IRBuilder<> B(&Array);
  AllocaInst *Word = B.CreateAlloca(B.getInt32Ty());
  // Uninitialised counters may still be incremented, but must not carry into
  // others.
  B.CreateStore(B.getInt32(0), Word);
  for (const ArrayFill &Fill : Shape.Fills)
    IRBuilder<>(Fill.Access).CreateStore(B.getInt32(0), Word);
  for (const ArrayAccess &A : Shape.Accesses)
    replaceAccess(A, *Word);
  return Word;
}
