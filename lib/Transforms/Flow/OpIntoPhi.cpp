//===- OpIntoPhi.cpp - Fold operations into PHIs --------------------------===//
//
// Moves an operation on a PHI to a predecessor, if only one predecessor has to
// compute it: for all others, the result is one of the operands, as in x + 0.
//
//   if (c) x = f(); else x = 0;          if (c) y = f() + o; else y = o;
//   y = x + o;                      ->
//
// Only in loops: that saves the operation in each iteration in which no lane
// takes the path through that predecessor. Only for shaders, since it ignores
// the sign of floating-point zeros.
//
//===----------------------------------------------------------------------===//

#include "Passes.h"
#include "Support/CFGAnalyses.h"
#include "Transforms/Flow/FlowPasses.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/IR/Dominators.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/PatternMatch.h"
#include "llvm/InitializePasses.h"

using namespace llvm;
using namespace llvm::PatternMatch;

namespace {

class OpIntoPhi : public FunctionPass {
public:
  static char ID;
  OpIntoPhi() : FunctionPass(ID) {}

  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.addRequired<DominatorTreeWrapperPass>();
    AU.addRequired<LoopInfoWrapperPass>();
    KGPU::setPreservesCFG(AU);
  }
  bool runOnFunction(Function &F) override;

private:
  bool moveToPred(BinaryOperator &I);
  bool canMoveToPred(const BasicBlock &Pred, const BasicBlock &Block) const;

  const DominatorTree *Dominators = nullptr;
  const LoopInfo *Loops = nullptr;
};

} // namespace

char OpIntoPhi::ID;
INITIALIZE_PASS_BEGIN(OpIntoPhi, "kgpu-op-into-phi",
                      "Fold operations into PHIs", false, false)
INITIALIZE_PASS_DEPENDENCY(DominatorTreeWrapperPass)
INITIALIZE_PASS_DEPENDENCY(LoopInfoWrapperPass)
INITIALIZE_PASS_END(OpIntoPhi, "kgpu-op-into-phi", "Fold operations into PHIs",
                    false, false)

FunctionPass *llvm::createOpIntoPhiPass() { return new OpIntoPhi; }

/// Whether \p I returns its other operand if this one is \p V.
static bool isIdentity(const BinaryOperator &I, const Value *V) {
  switch (I.getOpcode()) {
  case Instruction::Add:
    return match(V, m_Zero());
  case Instruction::FAdd:
    return match(V, m_AnyZeroFP());
  case Instruction::Mul:
    return match(V, m_One());
  case Instruction::FMul:
    return match(V, m_FPOne());
  default:
    return false;
  }
}

/// The result of \p I for operands \p Left and \p Right if it is one of them;
/// null otherwise.
static Value *getOperandResult(const BinaryOperator &I, Value *Left,
                               Value *Right) {
  if (isIdentity(I, Right))
    return Left;
  if (isIdentity(I, Left))
    return Right;
  const unsigned Opcode = I.getOpcode();
  const bool KeepsZero = Opcode == Instruction::FAdd ||
                         Opcode == Instruction::FSub ||
                         Opcode == Instruction::FMul;
  return KeepsZero && match(Left, m_AnyZeroFP()) && match(Right, m_AnyZeroFP())
             ? Left
             : nullptr;
}

bool OpIntoPhi::canMoveToPred(const BasicBlock &Pred,
                              const BasicBlock &Block) const {
  const Loop *L = Loops->getLoopFor(&Block);
  return &Pred != &Block && L && L == Loops->getLoopFor(&Pred) &&
         Pred.getUniqueSuccessor() == &Block && L->getLoopLatch() &&
         L->getLoopLatch() != &Pred;
}

bool OpIntoPhi::moveToPred(BinaryOperator &I) {
  BasicBlock &Block = *I.getParent();
  const auto GetOperand = [&](unsigned N, BasicBlock *Pred) -> Value * {
    Value *Operand = I.getOperand(N);
    return Operand->DoPHITranslation(&Block, Pred);
  };
  const auto IsPhiOfBlock = [&](const Value *V) {
    return isa<PHINode>(V) && cast<PHINode>(V)->getParent() == &Block;
  };
  if (!IsPhiOfBlock(I.getOperand(0)) && !IsPhiOfBlock(I.getOperand(1)))
    return false;
  // The predecessor that has to compute the result.
  BasicBlock *Target = nullptr;
  for (BasicBlock *Pred : predecessors(&Block)) {
    // Other operands have to be available in all predecessors.
    for (const Value *Operand : I.operands())
      if (const auto *Other = dyn_cast<Instruction>(Operand))
        if (!IsPhiOfBlock(Other) &&
            !Dominators->dominates(Other, Pred->getTerminator()))
          return false;
    if (getOperandResult(I, GetOperand(0, Pred), GetOperand(1, Pred)))
      continue;
    if (Target)
      return false;
    Target = Pred;
  }
  if (!Target || !canMoveToPred(*Target, Block))
    return false;

  PHINode *Result =
      PHINode::Create(I.getType(), pred_size(&Block), "", &Block.front());
  for (BasicBlock *Pred : predecessors(&Block))
    Result->addIncoming(
        Pred == Target
            ? &I
            : getOperandResult(I, GetOperand(0, Pred), GetOperand(1, Pred)),
        Pred);
  I.replaceUsesWithIf(Result,
                      [&](const Use &U) { return U.getUser() != Result; });
  for (unsigned N : {0, 1})
    I.setOperand(N, GetOperand(N, Target));
  I.moveBefore(Target->getTerminator());
  return true;
}

bool OpIntoPhi::runOnFunction(Function &F) {
  if (skipFunction(F))
    return false;
  Dominators = &getAnalysis<DominatorTreeWrapperPass>().getDomTree();
  Loops = &getAnalysis<LoopInfoWrapperPass>().getLoopInfo();
  bool Changed = false;
  for (const Loop *L : Loops->getLoopsInPreorder())
    for (BasicBlock *Block : L->blocks())
      if (Loops->getLoopFor(Block) == L)
        for (Instruction &I : make_early_inc_range(*Block))
          if (auto *Operation = dyn_cast<BinaryOperator>(&I))
            Changed |= moveToPred(*Operation);
  return Changed;
}
