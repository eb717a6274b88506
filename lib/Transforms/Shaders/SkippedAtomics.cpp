//===- SkippedAtomics.cpp - Atomics that leave their buffer alone ---------===//
//
// Where a program checks the bounds of a buffer, an index of -1 stands for a
// place outside. The hardware would still take the time of an atomic access: a
// branch goes around it, with 0 for what it returns.
//
//===----------------------------------------------------------------------===//

#include "IR/Intrinsics/IntrinsicOperands.h"
#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "Passes.h"
#include "Transforms/Shaders/ShaderPasses.h"
#include "llvm/Analysis/VectorUtils.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/PatternMatch.h"
#include "llvm/Pass.h"
#include "llvm/Transforms/Utils/BasicBlockUtils.h"

using namespace llvm;
using namespace llvm::PatternMatch;

namespace llvm {
class SkipOOBAtomics : public FunctionPass {
public:
  static char ID;
  SkipOOBAtomics() : FunctionPass(ID) {}
  bool runOnFunction(Function &F) override;
};
} // namespace llvm

char SkipOOBAtomics::ID = 0;
INITIALIZE_PASS(SkipOOBAtomics, "skipoobatomics",
                "Skip OutOfBounds Atomic Instructions", false, false)

FunctionPass *llvm::createSkipOOBAtomicsPass() { return new SkipOOBAtomics; }

/// The choice between a place in the buffer and none, or null.
static SelectInst *getBoundsCheck(const CallInst &Atomic) {
  Value *At = Atomic.getArgOperand(KGPU::atomic_op_uav::Coordinates);
  if (At->getType()->isVectorTy())
    At = findScalarElement(At, 0);
  auto *Choice = dyn_cast_or_null<SelectInst>(At);
  return Choice && (match(Choice->getTrueValue(), m_AllOnes()) ||
                    match(Choice->getFalseValue(), m_AllOnes()))
             ? Choice
             : nullptr;
}

static void skipOutside(CallInst &Atomic, SelectInst &Choice) {
  IRBuilder<> B(&Atomic);
  Value *IsInside = Choice.getCondition();
  if (match(Choice.getTrueValue(), m_AllOnes()))
    IsInside = B.CreateNot(IsInside);
  BasicBlock *Before = Atomic.getParent();
  Instruction *End = SplitBlockAndInsertIfThen(IsInside, Atomic.getNextNode(),
                                               /*Unreachable=*/false);
  Atomic.moveBefore(End);
  B.SetInsertPoint(&End->getSuccessor(0)->front());
  PHINode *Result = B.CreatePHI(Atomic.getType(), 2);
  Atomic.replaceAllUsesWith(Result);
  Result->addIncoming(Constant::getNullValue(Atomic.getType()), Before);
  Result->addIncoming(&Atomic, End->getParent());
}

bool SkipOOBAtomics::runOnFunction(Function &F) {
  SmallVector<std::pair<CallInst *, SelectInst *>, 4> Checked;
  for (Instruction &I : instructions(F))
    if (KGPU::getIntrinsicID(I) == Intrinsic::kgpu_atomic_op_uav)
      if (SelectInst *Choice = getBoundsCheck(cast<CallInst>(I)))
        Checked.push_back({cast<CallInst>(&I), Choice});
  for (const auto &[Atomic, Choice] : Checked)
    skipOutside(*Atomic, *Choice);
  return !Checked.empty();
}
