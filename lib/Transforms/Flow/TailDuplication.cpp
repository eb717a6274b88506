//===- TailDuplication.cpp - Tail duplication: an end for each path -------===//
//
// Where several paths through a function meet at its end, and each brings
// another constant that many calls are given, each path gets an end of its own:
// there the calls know their operand, and functions are inlined with it.
//
//   seven:                                      seven:
//     br label %end                               %a = call @f(%x, 7)
//   nine:                                         ...
//     br label %end                               ret %a
//   end:                                    =>  nine:
//     %n = phi [ 7, %seven ], [ 9, %nine ]        %b = call @f(%x, 9)
//     %a = call @f(%x, %n)                        ...
//     ...                                         ret %b
//     ret %a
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
    MostIdleCalls("ir-taildup-heur-min-num-calls", cl::Hidden, cl::init(5),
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

/// Whether \p U is a call that a constant makes simpler.
static bool gainsFromConstant(const User *U) {
  const auto *Call = dyn_cast<CallInst>(U);
  return Call && (isa<IntrinsicInst>(Call) || canInline(*Call));
}

/// Whether a constant for each path goes into many calls.
static bool decidesCalls(const PHINode &Phi) {
  return all_of(Phi.incoming_values(),
                [](const Value *V) { return isa<ConstantInt>(V); }) &&
         count_if(Phi.users(), gainsFromConstant) > MostIdleCalls;
}

/// Lanes that meet in \p Block must not do so in copies of it.
static bool canCopy(const BasicBlock &Block) {
  return none_of(Block, [](const Instruction &I) {
    const auto *Call = dyn_cast<CallInst>(&I);
    return Call && (Call->isConvergent() || Call->cannotDuplicate());
  });
}

static bool isWorthwhile(const BasicBlock &End) {
  // In all copies together.
  constexpr unsigned MostInstructions = 200;
  return isa<ReturnInst>(End.getTerminator()) && !End.getSinglePredecessor() &&
         any_of(End.phis(), decidesCalls) &&
         pred_size(&End) * End.sizeWithoutDebug() <= MostInstructions &&
         all_of(predecessors(&End),
                [](const BasicBlock *Before) {
                  return isa<BranchInst>(Before->getTerminator());
                }) &&
         canCopy(End);
}

/// Calls of functions that may get the constant: the inliner didn't know what
/// it decides in them.
static SmallVector<CallInst *, 8> findDecidedCalls(BasicBlock &End) {
  SmallVector<CallInst *, 8> Calls;
  for (Instruction &I : End) {
    auto *Call = dyn_cast<CallInst>(&I);
    if (Call && canInline(*Call) &&
        any_of(Call->args(), [&](const Use &Operand) {
          const auto *Phi = dyn_cast<PHINode>(Operand);
          return Phi && Phi->getParent() == &End && decidesCalls(*Phi);
        }))
      Calls.push_back(Call);
  }
  return Calls;
}

/// Nothing is behind \p End that would need its values. The copies of \p Calls
/// come behind them.
static void copyFor(BasicBlock &Before, BasicBlock &End,
                    ArrayRef<CallInst *> Calls,
                    SmallVectorImpl<CallInst *> &Copied) {
  ValueToValueMapTy Copies;
  for (PHINode &Phi : End.phis())
    Copies[&Phi] = Phi.getIncomingValueForBlock(&Before);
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
  // Both paths of a branch may lead there.
  for (size_t Left = count(successors(&Before), &End); Left; --Left)
    End.removePredecessor(&Before, /*KeepOneInputPHIs=*/true);
  Before.getTerminator()->replaceSuccessorWith(&End, Copy);
}

bool TailDuplication::runOnFunction(Function &F) {
  if (!Enable || skipFunction(F))
    return false;
  auto End = find_if(F, isWorthwhile);
  if (End == F.end())
    return false;
  const SmallSetVector<BasicBlock *, 8> FlowDiamond(pred_begin(&*End),
                                                    pred_end(&*End));
  const SmallVector<CallInst *, 8> Calls = findDecidedCalls(*End);
  SmallVector<CallInst *, 16> Decided(Calls.begin(), Calls.end());
  for (BasicBlock *Before : drop_begin(FlowDiamond))
    copyFor(*Before, *End, Calls, Decided);
  for (CallInst *Call : Decided) {
    InlineFunctionInfo Info;
    InlineFunction(*Call, Info);
  }
  return true;
}
