//===- PackedCounters.cpp - Private counters that share a word (SWAR) -----===//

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

/// How often lanes come to an instruction.
class Rounds {
public:
  Rounds(Function &F, const DominatorTree &Tree)
      : Tree(Tree), Loops(Tree), Assumptions(F), Library(Names),
        Evolution(F, Library, Assumptions, const_cast<DominatorTree &>(Tree),
                  Loops) {
    const ReversePostOrderTraversal<const Function *> Order(&F);
    IsKnown = !containsIrreducibleCFG<const BasicBlock *>(Order, Loops);
  }

  /// At most, since the last of \p Starts. A large number if nobody knows.
  uint64_t count(const Instruction &I, ArrayRef<ArrayFill> Starts);

private:
  const DominatorTree &Tree;
  LoopInfo Loops;
  AssumptionCache Assumptions;
  TargetLibraryInfoImpl Names;
  TargetLibraryInfo Library;
  ScalarEvolution Evolution;
  bool IsKnown;
};

} // namespace

uint64_t Rounds::count(const Instruction &I, ArrayRef<ArrayFill> Starts) {
  if (!IsKnown)
    return UINT64_MAX;
  uint64_t Number = 1;
  for (const Loop *L = Loops.getLoopFor(I.getParent()); L;
       L = L->getParentLoop()) {
    // Each round begins anew.
    if (any_of(Starts, [&](const ArrayFill &Start) {
          return L->contains(Start.Access) && Tree.dominates(Start.Access, &I);
        }))
      break;
    const unsigned Most = Evolution.getSmallConstantMaxTripCount(L);
    Number = SaturatingMultiply<uint64_t>(Number, Most ? Most : UINT64_MAX);
  }
  return Number;
}

/// What \p Store adds to the element that it writes; null if it does something
/// else.
static const Use *findAdded(const StoreInst &Store) {
  constexpr unsigned MostSteps = 64;
  const auto *Sum = dyn_cast<BinaryOperator>(Store.getValueOperand());
  if (!Sum || Sum->getOpcode() != Instruction::Add)
    return nullptr;
  for (const unsigned Number : {0, 1}) {
    const auto *Load = dyn_cast<LoadInst>(Sum->getOperand(Number));
    if (!Load || Load->getPointerOperand() != Store.getPointerOperand())
      continue;
    // Nothing else may write in between.
    const Instruction *I = Store.getPrevNode();
    for (unsigned Steps = 0;
         I && I != Load && !I->mayWriteToMemory() && Steps != MostSteps;
         ++Steps)
      I = I->getPrevNode();
    if (I == Load)
      return &Sum->getOperandUse(1 - Number);
  }
  return nullptr;
}

/// Finds what no element exceeds. False if the array does more than count.
bool PackedCounters::findLimit(uint64_t &Limit) {
  const DataLayout &Layout =
      Shape.Accesses[0].Access->getModule()->getDataLayout();
  uint64_t MostSet = 0;
  bool Picks = false;
  for (const ArrayAccess &Place : Shape.Accesses) {
    const auto *Store = dyn_cast<StoreInst>(Place.Access);
    if (!Store) {
      Picks |= !Place.Variables.empty();
      continue;
    }
    if (const auto *Set = dyn_cast<ConstantInt>(Store->getValueOperand())) {
      MostSet = std::max(MostSet, Set->getZExtValue());
      continue;
    }
    const Use *Change = findAdded(*Store);
    if (!Change)
      return false;
    Added[Store] = Change;
  }
  // Who only writes need not wait for memory.
  if (!Picks)
    return false;
  Rounds All(*Shape.Accesses[0].Access->getFunction(), Tree);
  Limit = MostSet;
  for (const auto &[Store, Change] : Added)
    Limit = SaturatingMultiplyAdd(
        All.count(*Store, Shape.Fills),
        computeKnownBits(*Change, Layout).getMaxValue().getZExtValue(), Limit);
  return true;
}

bool PackedCounters::fit() {
  Type *Element = Shape.Accesses[0].getType();
  uint64_t Limit;
  if (!Element->isIntegerTy() || Count < 2 || Count > WordBits ||
      !Shape.beginsWithZeros() ||
      any_of(Shape.Accesses,
             [&](const ArrayAccess &Place) {
               return Place.getType() != Element;
             }) ||
      !findLimit(Limit))
    return false;
  // A shift finds the place if they have a power of two.
  const unsigned Fewest = Log2_64(Limit | 1) + 1;
  Bits = PowerOf2Ceil(Fewest);
  if (Count * Bits > WordBits)
    Bits = Fewest;
  return Count * Bits <= WordBits && Fewest <= Element->getIntegerBitWidth();
}

void PackedCounters::access(const ArrayAccess &Place, AllocaInst &Word) {
  IRBuilder<> B(Place.Access);
  Type *Element = Place.getType(), *Int = B.getInt32Ty();
  Value *Shift =
      B.CreateMul(createIndex(B, Place, Element->getIntegerBitWidth() / 8),
                  B.getInt32(Bits));
  Value *Mask = B.getInt32((1u << Bits) - 1), *All = B.CreateLoad(Int, &Word);
  auto *Store = dyn_cast<StoreInst>(Place.Access);
  if (!Store) {
    Place.Access->replaceAllUsesWith(B.CreateZExtOrTrunc(
        B.CreateAnd(B.CreateLShr(All, Shift), Mask), Element));
    return;
  }
  const Use *Sum = Added.lookup(Store);
  Value *Change = Sum ? *Sum : Store->getValueOperand();
  if (!Sum)
    All = B.CreateAnd(All, B.CreateNot(B.CreateShl(Mask, Shift)));
  Change = B.CreateShl(B.CreateZExtOrTrunc(Change, Int), Shift);
  B.CreateStore(B.CreateAdd(All, Change), &Word);
}

AllocaInst *PackedCounters::create(AllocaInst &Array) {
  IRBuilder<> B(&Array);
  AllocaInst *Word = B.CreateAlloca(B.getInt32Ty());
  // What has no value may still be counted, but not into others.
  B.CreateStore(B.getInt32(0), Word);
  for (const ArrayFill &Fill : Shape.Fills)
    IRBuilder<>(Fill.Access).CreateStore(B.getInt32(0), Word);
  for (const ArrayAccess &Place : Shape.Accesses)
    access(Place, *Word);
  return Word;
}
