//===- NarrowIndexes.cpp - Indexes that wrap in few bits ------------------===//

#include "Transforms/Scalar/NarrowIndexes.h"
#include "Passes.h"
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

/// Whether \p I extends or cuts a sum so that its terms could give another
/// number. Wider ones that wrap lead out of any object.
static bool losesCarry(const Instruction &I) {
  constexpr unsigned WordBits = 32;
  const auto IsNarrow = [](const Value &V) {
    return V.getType()->getScalarSizeInBits() < WordBits;
  };
  if (!isa<SExtInst, ZExtInst, TruncInst>(I) || !isTakenApart(I.getOperand(0)))
    return false;
  if (isa<TruncInst>(I))
    return IsNarrow(I);
  const auto *Sum = dyn_cast<OverflowingBinaryOperator>(I.getOperand(0));
  // A negated constant of few bits has no sign to extend.
  return Sum && IsNarrow(*Sum) &&
         (Sum->getOpcode() == Instruction::Sub ||
          !(isa<SExtInst>(I) ? Sum->hasNoSignedWrap()
                             : Sum->hasNoUnsignedWrap()));
}

bool NarrowIndexes::runOnFunction(Function &F) {
  SmallSetVector<Value *, 32> Terms;
  const auto Add = [&Terms](const Use &Term) {
    if (isTakenApart(Term))
      Terms.insert(Term);
  };
  for (Instruction &I : instructions(F))
    if (auto *Address = dyn_cast<GetElementPtrInst>(&I))
      for_each(Address->indices(), Add);
  bool Changed = false;
  for (size_t N = 0; N != Terms.size(); ++N) {
    auto *I = cast<Instruction>(Terms[N]);
    if (losesCarry(*I)) {
      I->setOperand(0, new FreezeInst(I->getOperand(0), "", I));
      Changed = true;
    }
    for_each(I->operands(), Add);
  }
  return Changed;
}
