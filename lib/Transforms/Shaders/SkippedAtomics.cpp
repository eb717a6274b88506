//===- SkippedAtomics.cpp - Branch around out-of-bounds atomics -----------===//
//
// Bounds checks replace an index that is out of bounds with -1. The hardware
// ignores such an atomic access, but it takes as long as any other. This pass
// branches around it, and its result is 0 then:
//
//   i = ok ? i : -1;                   x = 0;
//   x = atomic_add(buffer, i, 1);  ->  if (ok)
//                                        x = atomic_add(buffer, i, 1);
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

/// The select between an index and -1, or null.
static SelectInst *getBoundsCheck(const CallInst &Atomic) {
  Value *Index = Atomic.getArgOperand(KGPU::atomic_op_uav::Coordinates);
  if (Index->getType()->isVectorTy())
    Index = findScalarElement(Index, 0);
  auto *Select = dyn_cast_or_null<SelectInst>(Index);
  return Select && (match(Select->getTrueValue(), m_AllOnes()) ||
                    match(Select->getFalseValue(), m_AllOnes()))
             ? Select
             : nullptr;
}

static void skipOutOfBounds(CallInst &Atomic, SelectInst &Select) {
  IRBuilder<> B(&Atomic);
  Value *IsInBounds = Select.getCondition();
  if (match(Select.getTrueValue(), m_AllOnes()))
    IsInBounds = B.CreateNot(IsInBounds);
  BasicBlock *Head = Atomic.getParent();
  Instruction *End = SplitBlockAndInsertIfThen(IsInBounds, Atomic.getNextNode(),
                                               /*Unreachable=*/false);
  Atomic.moveBefore(End);
  B.SetInsertPoint(&End->getSuccessor(0)->front());
  PHINode *Result = B.CreatePHI(Atomic.getType(), 2);
  Atomic.replaceAllUsesWith(Result);
  Result->addIncoming(Constant::getNullValue(Atomic.getType()), Head);
  Result->addIncoming(&Atomic, End->getParent());
}

bool SkipOOBAtomics::runOnFunction(Function &F) {
  SmallVector<std::pair<CallInst *, SelectInst *>, 4> Checked;
  for (Instruction &I : instructions(F))
    if (KGPU::getIntrinsicID(I) == Intrinsic::kgpu_atomic_op_uav)
      if (SelectInst *Select = getBoundsCheck(cast<CallInst>(I)))
        Checked.push_back({cast<CallInst>(&I), Select});
  for (const auto &[Atomic, Select] : Checked)
    skipOutOfBounds(*Atomic, *Select);
  return !Checked.empty();
}
