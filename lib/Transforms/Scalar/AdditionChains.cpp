//===- AdditionChains.cpp - Long sums next to what they add (live ranges) -===//

#include "Transforms/Scalar/AdditionChains.h"
#include "llvm/ADT/DenseMap.h"
#include "llvm/ADT/STLExtras.h"
#include "llvm/IR/Instructions.h"

using namespace llvm;

/// Shorter chains, or such whose additions stand closer to their end in all,
/// stay.
static constexpr size_t LeastAdditions = 10, LeastDistance = 500;

bool KGPU::isChainEnd(const Instruction &I) {
  return I.getOpcode() == Instruction::Add && I.getType()->isIntegerTy() &&
         all_of(I.users(), [](const User *U) { return isa<PHINode>(U); });
}

static Instruction *getLocal(Value *V, const BasicBlock &Block) {
  auto *I = dyn_cast<Instruction>(V);
  return I && I->getParent() == &Block ? I : nullptr;
}

/// Makes the sum so far the first operand of each addition: what more additions
/// lead to from a value of the iteration before.
static void putSumsFirst(Instruction &End) {
  DenseMap<const Value *, unsigned> Steps; // none for other values
  for (Instruction &I : *End.getParent()) {
    if (isa<PHINode>(I))
      Steps[&I] = 1;
    if (I.getOpcode() != Instruction::Add)
      continue;
    const unsigned First = Steps.lookup(I.getOperand(0)),
                   Second = Steps.lookup(I.getOperand(1));
    if (First || Second)
      Steps[&I] = 1 + std::max(First, Second);
  }
  for (Instruction *I = &End; I && I->getOpcode() == Instruction::Add;
       I = getLocal(I->getOperand(0), *End.getParent()))
    if (Steps.lookup(I->getOperand(0)) < Steps.lookup(I->getOperand(1)))
      cast<BinaryOperator>(I)->swapOperands();
}

/// The additions from the last one to the first.
static SmallVector<Instruction *, 16> getChain(Instruction &End) {
  const BasicBlock &Block = *End.getParent();
  SmallVector<Instruction *, 16> Chain;
  for (Instruction *I = &End; I && I->getOpcode() == Instruction::Add;
       I = getLocal(I->getOperand(0), Block)) {
    Chain.push_back(I);
    if (isa<Instruction>(I->getOperand(1)) &&
        !getLocal(I->getOperand(1), Block))
      break;
  }
  return Chain;
}

static size_t getDistance(ArrayRef<Instruction *> Chain) {
  DenseMap<const Instruction *, size_t> Places;
  for (const Instruction &I : *Chain[0]->getParent())
    Places.insert({&I, Places.size()});
  size_t Sum = 0;
  for (const Instruction *I : Chain)
    Sum += Places[Chain[0]] - Places[I];
  return Sum;
}

/// What the first addition adds to the sum of the iteration before; null if it
/// does something else.
static Instruction *getFirstAddend(const Instruction &First) {
  Value *A = First.getOperand(0), *B = First.getOperand(1);
  if (isa<PHINode>(A) == isa<PHINode>(B))
    return nullptr;
  return getLocal(isa<PHINode>(A) ? B : A, *First.getParent());
}

bool KGPU::hoistAdditions(Instruction &Sum, bool InAnyOrder) {
  if (InAnyOrder)
    putSumsFirst(Sum);
  const SmallVector<Instruction *, 16> Chain = getChain(Sum);
  if (Chain.size() < LeastAdditions || getDistance(Chain) < LeastDistance)
    return false;
  Instruction *Last = getFirstAddend(*Chain.back());
  if (!Last)
    return false;
  for (Instruction *I : reverse(Chain)) {
    // PHI nodes stay together, so whatever follows one follows them all.
    Instruction *Addend = getLocal(I->getOperand(1), *I->getParent());
    if (Addend && !isa<PHINode>(Addend) && Last->comesBefore(Addend))
      Last = Addend;
    I->moveAfter(Last);
    Last = I;
  }
  return true;
}
