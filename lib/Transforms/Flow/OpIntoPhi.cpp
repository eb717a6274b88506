//===- OpIntoPhi.cpp - Compute where it changes a value -------------------===//
//
//   if (c) x = f(); else x = 0;          if (c) y = f() + o; else y = o;
//   y = x + o;                      ->
//
// In loops, where lanes that bring the zero would wait for the sum each
// iteration.
//
//===----------------------------------------------------------------------===//

#include "Passes.h"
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
    AU.setPreservesCFG();
  }
  bool runOnFunction(Function &F) override;

private:
  bool move(BinaryOperator &I);
  bool canMoveTo(const BasicBlock &Before, const BasicBlock &Block) const;

  const DominatorTree *Dominators = nullptr;
  const LoopInfo *Loops = nullptr;
};

} // namespace

char OpIntoPhi::ID;
INITIALIZE_PASS_BEGIN(OpIntoPhi, "kgpu-op-into-phi",
                      "Compute where it changes a value", false, false)
INITIALIZE_PASS_DEPENDENCY(DominatorTreeWrapperPass)
INITIALIZE_PASS_DEPENDENCY(LoopInfoWrapperPass)
INITIALIZE_PASS_END(OpIntoPhi, "kgpu-op-into-phi",
                    "Compute where it changes a value", false, false)

FunctionPass *llvm::createOpIntoPhiPass() { return new OpIntoPhi; }

/// Whether \p I gives its other operand back where this one is \p V.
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

/// What \p I gives where its operands are these, if that takes no instruction.
static Value *getKnownResult(const BinaryOperator &I, Value *Left,
                             Value *Right) {
  if (isIdentity(I, Right))
    return Left;
  if (isIdentity(I, Left))
    return Right;
  const unsigned Opcode = I.getOpcode();
  const bool GivesZero = Opcode == Instruction::FAdd ||
                         Opcode == Instruction::FSub ||
                         Opcode == Instruction::FMul;
  return GivesZero && match(Left, m_AnyZeroFP()) && match(Right, m_AnyZeroFP())
             ? Left
             : nullptr;
}

bool OpIntoPhi::canMoveTo(const BasicBlock &Before,
                          const BasicBlock &Block) const {
  const Loop *L = Loops->getLoopFor(&Block);
  return &Before != &Block && L && L == Loops->getLoopFor(&Before) &&
         Before.getUniqueSuccessor() == &Block && L->getLoopLatch() &&
         L->getLoopLatch() != &Before;
}

bool OpIntoPhi::move(BinaryOperator &I) {
  BasicBlock &Block = *I.getParent();
  const auto GetOperand = [&](unsigned N, BasicBlock *Before) -> Value * {
    Value *Operand = I.getOperand(N);
    return Operand->DoPHITranslation(&Block, Before);
  };
  const auto IsPhiHere = [&](const Value *V) {
    return isa<PHINode>(V) && cast<PHINode>(V)->getParent() == &Block;
  };
  if (!IsPhiHere(I.getOperand(0)) && !IsPhiHere(I.getOperand(1)))
    return false;
  // The one path that brings something to compute.
  BasicBlock *Path = nullptr;
  for (BasicBlock *Before : predecessors(&Block)) {
    // An operand of this block has no value yet on the path to it.
    for (const Value *Operand : I.operands())
      if (const auto *Other = dyn_cast<Instruction>(Operand))
        if (!IsPhiHere(Other) &&
            !Dominators->dominates(Other, Before->getTerminator()))
          return false;
    if (getKnownResult(I, GetOperand(0, Before), GetOperand(1, Before)))
      continue;
    if (Path)
      return false;
    Path = Before;
  }
  if (!Path || !canMoveTo(*Path, Block))
    return false;

  PHINode *Result =
      PHINode::Create(I.getType(), pred_size(&Block), "", &Block.front());
  for (BasicBlock *Before : predecessors(&Block))
    Result->addIncoming(
        Before == Path
            ? &I
            : getKnownResult(I, GetOperand(0, Before), GetOperand(1, Before)),
        Before);
  I.replaceUsesWithIf(Result,
                      [&](const Use &U) { return U.getUser() != Result; });
  for (unsigned N : {0, 1})
    I.setOperand(N, GetOperand(N, Path));
  I.moveBefore(Path->getTerminator());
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
            Changed |= move(*Operation);
  return Changed;
}
