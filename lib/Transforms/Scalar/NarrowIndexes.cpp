//===- NarrowIndexes.cpp - Indexes that wrap in few bits ------------------===//

#include "Transforms/Scalar/NarrowIndexes.h"
#include "Passes.h"
#include "llvm/ADT/PointerIntPair.h"
#include "llvm/ADT/SetVector.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Instructions.h"
#include "llvm/Pass.h"

using namespace llvm;

namespace {
class NarrowIndexes : public FunctionPass {
public:
  static char ID;
  NarrowIndexes() : FunctionPass(ID) {}

  bool runOnFunction(Function &F) override;
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.setPreservesCFG();
  }
};
} // namespace

char NarrowIndexes::ID;
INITIALIZE_PASS(NarrowIndexes, "kgpu-narrow-indexes",
                "Indexes that wrap in few bits", false, false)

FunctionPass *llvm::createNarrowIndexesPass() { return new NarrowIndexes; }

/// Whether constants are looked for in the operands of \p V.
static bool isTakenApart(const Value *V) {
  switch (Operator::getOpcode(V)) {
  case Instruction::Add:
  case Instruction::Sub:
  case Instruction::Or:
  case Instruction::SExt:
  case Instruction::Trunc:
  case Instruction::ZExt:
    return isa<Instruction>(V);
  default:
    return false;
  }
}

namespace {
/// A part of an index, and whether it is extended without a sign from there.
using Term = PointerIntPair<Instruction *, 1, bool>;
} // namespace

/// Whether \p T extends or cuts a sum so that its terms could give another
/// number. Wider ones that wrap lead out of any object, unless they lose their
/// sign, too.
static bool losesCarry(Term T) {
  constexpr unsigned WordBits = 32;
  const auto IsNarrow = [](const Value &V) {
    return V.getType()->getScalarSizeInBits() < WordBits;
  };
  const Instruction &I = *T.getPointer();
  if (!isa<SExtInst, ZExtInst, TruncInst>(I) || !isTakenApart(I.getOperand(0)))
    return false;
  if (isa<TruncInst>(I))
    return IsNarrow(I) || T.getInt();
  const auto *Sum = dyn_cast<OverflowingBinaryOperator>(I.getOperand(0));
  // A negated constant of few bits has no sign to extend.
  return Sum && IsNarrow(*Sum) &&
         (Sum->getOpcode() == Instruction::Sub ||
          !(isa<SExtInst>(I) ? Sum->hasNoSignedWrap()
                             : Sum->hasNoUnsignedWrap()));
}

/// Whether a constant that \p T subtracts would be extended as a large number.
static bool losesSign(Term T) {
  return T.getInt() && T.getPointer()->getOpcode() == Instruction::Sub;
}

static void keepWhole(Use &Operand) {
  Operand = new FreezeInst(Operand, "", cast<Instruction>(Operand.getUser()));
}

bool NarrowIndexes::runOnFunction(Function &F) {
  SmallSetVector<Term, 32> Terms;
  const auto Add = [&Terms](const Use &Part, bool IsUnsigned) {
    if (isTakenApart(Part))
      Terms.insert({cast<Instruction>(Part), IsUnsigned});
  };
  for (Instruction &I : instructions(F))
    if (auto *Address = dyn_cast<GetElementPtrInst>(&I))
      for (const Use &Index : Address->indices())
        Add(Index, /*IsUnsigned=*/false);
  bool Changed = false;
  for (size_t N = 0; N != Terms.size(); ++N) {
    const Term T = Terms[N];
    Instruction &I = *T.getPointer();
    const bool HasCarry = losesCarry(T), HasSign = losesSign(T);
    if (HasCarry)
      keepWhole(I.getOperandUse(0));
    if (HasSign)
      keepWhole(I.getOperandUse(1));
    Changed |= HasCarry || HasSign;
    for (const Use &Part : I.operands())
      Add(Part, T.getInt() || isa<ZExtInst>(I));
  }
  return Changed;
}
