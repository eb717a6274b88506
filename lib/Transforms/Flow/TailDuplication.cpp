//===- TailDuplication.cpp - Tail duplication of returning blocks ---------===//
//
// Duplicates a short block that returns, for each of its predecessors, if it
// contains many calls with the same PHI of constants as argument, and no
// convergent call. In each copy the argument is a constant, so that intrinsics
// can be simplified. Calls of functions are inlined at once, since the inliner
// has run before with an unknown argument.
//
//   seven:                                    seven:
//     br label %end                             br label %copy
//   nine:                                     nine:
//     br label %end                             br label %end
//   end:                                  =>  copy:
//     %n = phi [ 7, %seven ], [ 9, %nine ]      %b = call @llvm.powi(%x, 7)
//     %a = call @llvm.powi(%x, %n)              ...
//     ...                                       ret %b
//     ret %a                                  end:
//                                               %n = phi [ 9, %nine ]
//                                               %a = call @llvm.powi(%x, %n)
//                                               ...
//                                               ret %a
//
//===----------------------------------------------------------------------===//

#include "Passes.h"
#include "Transforms/Flow/FlowPasses.h"
#include "llvm/IR/CFG.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/IntrinsicInst.h"
#include "llvm/Support/CommandLine.h"
#include "llvm/Transforms/Utils/Cloning.h"
#include "llvm/Transforms/Utils/ValueMapper.h"

using namespace llvm;

static cl::opt<bool> Enable("enable-ir-taildup", cl::Hidden, cl::init(true),
                            cl::desc("Give each path an end of its own"));
static cl::opt<unsigned>
    CallThreshold("ir-taildup-heur-min-num-calls", cl::Hidden, cl::init(5),
                  cl::desc("Calls for which no end is copied"));

namespace {
class TailDuplication : public FunctionPass {
public:
  static char ID;
  TailDuplication() : FunctionPass(ID) {}
  bool runOnFunction(Function &F) override;
};
} // namespace

char TailDuplication::ID;
INITIALIZE_PASS(TailDuplication, "ir-taildup", "IR Tail Duplication", false,
                false)

FunctionPass *llvm::createTailDuplicationPass() { return new TailDuplication; }

static bool canInline(const CallInst &Call) {
  const Function *Callee = Call.getCalledFunction();
  return Callee && !Callee->isDeclaration() && Callee != Call.getFunction() &&
         !Call.isNoInline();
}

/// Whether \p U is a call that a constant argument may simplify.
static bool benefitsFromConstant(const User *U) {
  const auto *Call = dyn_cast<CallInst>(U);
  return Call && (isa<IntrinsicInst>(Call) || canInline(*Call));
}

/// Whether \p Phi has only constant values, and many calls use it.
static bool hasManyCalls(const PHINode &Phi) {
  return all_of(Phi.incoming_values(),
                [](const Value *V) { return isa<ConstantInt>(V); }) &&
         count_if(Phi.users(), benefitsFromConstant) > CallThreshold;
}

/// Whether \p Block has no convergent calls: lanes that execute such a call
/// together would be in different copies.
static bool canDuplicate(const BasicBlock &Block) {
  return none_of(Block, [](const Instruction &I) {
    const auto *Call = dyn_cast<CallInst>(&I);
    return Call && (Call->isConvergent() || Call->cannotDuplicate());
  });
}

static bool shouldDuplicate(const BasicBlock &End) {
  // The limit for all copies together.
  constexpr unsigned MaxInstructions = 200;
  return isa<ReturnInst>(End.getTerminator()) && !End.getSinglePredecessor() &&
         any_of(End.phis(), hasManyCalls) &&
         pred_size(&End) * End.sizeWithoutDebug() <= MaxInstructions &&
         all_of(predecessors(&End),
                [](const BasicBlock *Pred) {
                  return isa<BranchInst>(Pred->getTerminator());
                }) &&
         canDuplicate(End);
}

/// The calls in \p End that can be inlined and have such a PHI as argument.
static SmallVector<CallInst *, 8> findInlinableCalls(BasicBlock &End) {
  SmallVector<CallInst *, 8> Calls;
  for (Instruction &I : End) {
    auto *Call = dyn_cast<CallInst>(&I);
    if (Call && canInline(*Call) &&
        any_of(Call->args(), [&](const Use &Operand) {
          const auto *Phi = dyn_cast<PHINode>(Operand);
          return Phi && Phi->getParent() == &End && hasManyCalls(*Phi);
        }))
      Calls.push_back(Call);
  }
  return Calls;
}

/// Copies \p End for its predecessor \p Pred, and appends the copies of \p
/// Calls to \p Copied. Values of \p End have no users elsewhere, since it
/// returns.
static void duplicate(BasicBlock &Pred, BasicBlock &End,
                      ArrayRef<CallInst *> Calls,
                      SmallVectorImpl<CallInst *> &Copied) {
  ValueToValueMapTy Copies;
  for (PHINode &Phi : End.phis())
    Copies[&Phi] = Phi.getIncomingValueForBlock(&Pred);
  BasicBlock *Copy = BasicBlock::Create(
      End.getContext(), End.getName() + ".taildup", End.getParent(), &End);
  for (Instruction &I :
       make_range(End.getFirstNonPHI()->getIterator(), End.end())) {
    Instruction *New = I.clone();
    New->setName(I.getName());
    Copy->getInstList().push_back(New);
    Copies[&I] = New;
    RemapInstruction(New, Copies,
                     RF_NoModuleLevelChanges | RF_IgnoreMissingLocals);
  }
  for (CallInst *Call : Calls)
    Copied.push_back(cast<CallInst>(Copies[Call]));
  // Both successors of a branch may be the block.
  for (size_t Left = count(successors(&Pred), &End); Left; --Left)
    End.removePredecessor(&Pred, /*KeepOneInputPHIs=*/true);
  Pred.getTerminator()->replaceSuccessorWith(&End, Copy);
}

bool TailDuplication::runOnFunction(Function &F) {
  if (!Enable || skipFunction(F))
    return false;
  auto End = find_if(F, shouldDuplicate);
  if (End == F.end())
    return false;
  const SmallSetVector<BasicBlock *, 8> Preds(pred_begin(&*End),
                                              pred_end(&*End));
  const SmallVector<CallInst *, 8> Calls = findInlinableCalls(*End);
  SmallVector<CallInst *, 16> ToInline(Calls.begin(), Calls.end());
  for (BasicBlock *Pred : drop_begin(Preds))
    duplicate(*Pred, *End, Calls, ToInline);
  for (CallInst *Call : ToInline) {
    InlineFunctionInfo Info;
    InlineFunction(*Call, Info);
  }
  return true;
}
