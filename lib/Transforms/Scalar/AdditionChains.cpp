//===- AdditionChains.cpp - Hoist the adds of long sums -------------------===//

#include "Transforms/Scalar/AdditionChains.h"
#include "llvm/ADT/DenseMap.h"
#include "llvm/ADT/STLExtras.h"
#include "llvm/IR/Instructions.h"

using namespace llvm;

/// The shortest chain that is hoisted: its number of adds, and the sum of their
/// distances from the last one, in instructions.
static constexpr size_t MinAdditions = 10, MinDistance = 500;

bool KGPU::isChainEnd(const Instruction &I) {
  return I.getOpcode() == Instruction::Add && I.getType()->isIntegerTy() &&
         all_of(I.users(), [](const User *U) { return isa<PHINode>(U); });
}

static Instruction *getLocal(Value *V, const BasicBlock &Block) {
  auto *I = dyn_cast<Instruction>(V);
  return I && I->getParent() == &Block ? I : nullptr;
}

/// Swaps operands so that operand 0 of each add is the sum so far: the operand
/// that more adds separate from a PHI.
static void canonicalizeOperands(Instruction &End) {
  /// One more than the adds since the PHI; 0 for values without a PHI.
  DenseMap<const Value *, unsigned> Lengths;
  for (Instruction &I : *End.getParent()) {
    if (isa<PHINode>(I))
      Lengths[&I] = 1;
    if (I.getOpcode() != Instruction::Add)
      continue;
    const unsigned First = Lengths.lookup(I.getOperand(0)),
                   Second = Lengths.lookup(I.getOperand(1));
    if (First || Second)
      Lengths[&I] = 1 + std::max(First, Second);
  }
  for (Instruction *I = &End; I && I->getOpcode() == Instruction::Add;
       I = getLocal(I->getOperand(0), *End.getParent()))
    if (Lengths.lookup(I->getOperand(0)) < Lengths.lookup(I->getOperand(1)))
      cast<BinaryOperator>(I)->swapOperands();
}

/// Returns the adds of the chain, the last one first.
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

/// Returns the sum of the distances from each add to the last one.
static size_t getDistance(ArrayRef<Instruction *> Chain) {
  DenseMap<const Instruction *, size_t> Positions;
  for (const Instruction &I : *Chain[0]->getParent())
    Positions.insert({&I, Positions.size()});
  size_t Sum = 0;
  for (const Instruction *I : Chain)
    Sum += Positions[Chain[0]] - Positions[I];
  return Sum;
}

/// Returns the operand that the first add of a chain adds to a PHI. Returns
/// null if neither or both are PHIs, or if another block defines the addend.
static Instruction *getFirstAddend(const Instruction &First) {
  Value *A = First.getOperand(0), *B = First.getOperand(1);
  if (isa<PHINode>(A) == isa<PHINode>(B))
    return nullptr;
  return getLocal(isa<PHINode>(A) ? B : A, *First.getParent());
}

bool KGPU::hoistAdditions(Instruction &Sum, bool InAnyOrder) {
  if (InAnyOrder)
    canonicalizeOperands(Sum);
  const SmallVector<Instruction *, 16> Chain = getChain(Sum);
  if (Chain.size() < MinAdditions || getDistance(Chain) < MinDistance)
    return false;
  Instruction *Last = getFirstAddend(*Chain.back());
  if (!Last)
    return false;
  for (Instruction *I : reverse(Chain)) {
    // Nothing may be inserted between PHIs; Last is always below them.
    Instruction *Addend = getLocal(I->getOperand(1), *I->getParent());
    if (Addend && !isa<PHINode>(Addend) && Last->comesBefore(Addend))
      Last = Addend;
    I->moveAfter(Last);
    Last = I;
  }
  return true;
}
