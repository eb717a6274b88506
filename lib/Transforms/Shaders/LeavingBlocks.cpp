//===- LeavingBlocks.cpp - What lanes do last in a loop -------------------===//

#include "Transforms/Shaders/LeavingBlocks.h"
#include "IR/Intrinsics/InstructionQueries.h"
#include "llvm/ADT/SetVector.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/CFG.h"
#include "llvm/IR/Instructions.h"

using namespace llvm;
using namespace llvm::KGPU;

LeavingBlocks::LeavingBlocks(Function &F,
                             function_ref<bool(const Function &)> AsksLanes)
    : AsksLanes(AsksLanes), Dominators(F), PostDominators(F), Loops(Dominators),
      Source(F, [](const BasicBlock &) { return false; }) {}

bool LeavingBlocks::isWithin(const BasicBlock &Block) const {
  unsigned Depth = 0;
  for (const SourceLoop *L = Source.Innermost[Source.Places.lookup(&Block)]; L;
       L = L->Parent)
    ++Depth;
  return Depth == Loops.getLoopDepth(&Block);
}

/// Whether the only `break` of \p L, to which \p Block belongs, and what
/// follows the loop may have become one block. Else that stands directly behind
/// the loop, where the `break` leads to it, or nobody as all of them return.
bool LeavingBlocks::isJoined(const BasicBlock &Block,
                             const SourceLoop &L) const {
  if (!PostDominators.dominates(&Block, Source.Blocks[L.First]))
    return false;
  return L.Last + 1 == Source.Blocks.size() ||
         !all_of(predecessors(Source.Blocks[L.Last + 1]),
                 [&](const BasicBlock *From) {
                   return L.contains(Source.Places.lookup(From)) &&
                          From->getSingleSuccessor();
                 });
}

/// Whether \p I may do more than to compute from variables.
static bool hasEffect(const Instruction &I) {
  const Value *Address = getLoadStorePointerOperand(&I);
  return I.mayReadOrWriteMemory() &&
         !(Address && isa<AllocaInst>(getUnderlyingObject(Address)));
}

/// Whether \p Block begins with what depends on other lanes, and has nothing
/// that takes derivatives: those have no defined result where pixels take
/// turns.
static bool beginsWithLanes(const BasicBlock &Block) {
  const auto First = find_if(Block, hasEffect);
  return First != Block.end() &&
         isSubgroupInstructionThatDependsOnWhoAreActive(*First) &&
         none_of(Block, isImplicitGradientInstruction);
}

/// Whether \p Block, which has its place in \p L but no path back, belongs to
/// it. Of a joined block, only the beginning does for certain: there was
/// something in front of the `break`.
bool LeavingBlocks::isBreak(const BasicBlock &Block,
                            const SourceLoop &L) const {
  return Dominators.dominates(Source.Blocks[L.First], &Block) &&
         (!isJoined(Block, L) || beginsWithLanes(Block));
}

/// Whether each lane that goes on to another iteration of \p L has run
/// \p Block before.
bool LeavingBlocks::runsAlways(const BasicBlock &Block, const Loop &L) const {
  SmallVector<BasicBlock *, 4> Ends;
  L.getLoopLatches(Ends);
  return all_of(Ends, [&](const BasicBlock *End) {
    return Dominators.dominates(&Block, End);
  });
}

/// What \p Condition compares, with its constants.
static SmallPtrSet<const Value *, 4> getCompared(const Value &Condition) {
  SmallPtrSet<const Value *, 4> Found;
  SmallVector<const Value *, 8> Open{&Condition};
  while (!Open.empty()) {
    const Value *V = Open.pop_back_val();
    if (const auto *Load = dyn_cast<LoadInst>(V))
      Found.insert(getUnderlyingObject(Load->getPointerOperand()));
    else if (isa<CmpInst, CastInst>(V))
      append_range(Open, cast<Instruction>(V)->operands());
    else
      Found.insert(V);
  }
  return Found;
}

static const Value *getCondition(const BasicBlock &Block) {
  const Instruction *Branch = Block.getTerminator();
  return Branch->getNumSuccessors() > 1 ? Branch->getOperand(0) : nullptr;
}

/// Whether lanes that run \p Block in an iteration of \p L may set a variable
/// to the constant \p V, which they do in \p Where, and others don't.
bool LeavingBlocks::isSetOnWay(const Value &V, const BasicBlock &Where,
                               const BasicBlock &Block, const Loop &L) const {
  const auto *Cast = dyn_cast<CastInst>(&V);
  if (!isa<Constant>(Cast ? Cast->getOperand(0) : &V) || !L.contains(&Where))
    return false;
  const BasicBlock *Both =
      Dominators.findNearestCommonDominator(&Where, &Block);
  return Both && !runsAlways(*Both, L);
}

/// Whether \p I calls a function that asks other lanes in some cases, so that
/// its results may tell whether it has.
bool LeavingBlocks::mayAsk(const Instruction &I) const {
  const auto *Call = dyn_cast<CallInst>(&I);
  const Function *Callee = Call ? Call->getCalledFunction() : nullptr;
  return Callee && Callee->size() > 1 && AsksLanes(*Callee);
}

/// What the branches in \p L have compared that lead to \p Block alone.
std::vector<LeavingBlocks::ValueSet>
LeavingBlocks::getAnswered(const BasicBlock &Block, const Loop &L) const {
  std::vector<ValueSet> Answered;
  for (const DomTreeNode *N = Dominators.getNode(&Block)->getIDom();
       N && L.contains(N->getBlock()); N = N->getIDom()) {
    const BasicBlock *From = N->getBlock();
    const Value *Condition = getCondition(*From);
    if (Condition && !L.isLoopExiting(From) &&
        any_of(successors(From), [&](const BasicBlock *To) {
          return Dominators.dominates(BasicBlockEdge(From, To), &Block);
        }))
      Answered.push_back(getCompared(*Condition));
  }
  return Answered;
}

/// Whether \p I, from which lanes learn whether to leave \p L, may be known to
/// those that run \p Block.
bool LeavingBlocks::isKnownIn(const BasicBlock &Block, const Loop &L,
                              const Instruction &I) const {
  if (const auto *Phi = dyn_cast<PHINode>(&I))
    return any_of(Phi->blocks(), [&](const BasicBlock *From) {
      return isSetOnWay(*Phi->getIncomingValueForBlock(From), *From, Block, L);
    });
  const auto *Load = dyn_cast<LoadInst>(&I);
  if (!Load)
    return I.getParent() == &Block && mayAsk(I);
  const Value *Variable = getUnderlyingObject(Load->getPointerOperand());
  if (isa<GlobalVariable>(Variable) &&
      any_of(Block, [&](const Instruction &I) { return mayAsk(I); }))
    return true;
  return any_of(Variable->users(), [&](const User *U) {
    const auto *Store = dyn_cast<StoreInst>(U);
    return Store &&
           isSetOnWay(*Store->getValueOperand(), *Store->getParent(), Block, L);
  });
}

/// Whether an exit of \p L may follow from having come to \p Block: the branch
/// there depends on what lanes set on the same way, as in `done = true`, or
/// asks again what has led them here.
bool LeavingBlocks::decidesExit(const BasicBlock &Block, const Loop &L) const {
  constexpr unsigned MostSeen = 200;
  const std::vector<ValueSet> Answered = getAnswered(Block, L);
  SmallVector<BasicBlock *, 4> Exits;
  L.getExitingBlocks(Exits);
  SmallSetVector<const Value *, 16> Open;
  for (const BasicBlock *Exit : Exits)
    if (const Value *Condition = getCondition(*Exit))
      Open.insert(Condition);
  for (unsigned N = 0; N != Open.size() && N != MostSeen; ++N) {
    const auto *I = dyn_cast<Instruction>(Open[N]);
    if (!I || !L.contains(I))
      continue;
    if (isKnownIn(Block, L, *I) || (I->getType()->isIntegerTy(1) &&
                                    is_contained(Answered, getCompared(*I))))
      return true;
    if (const auto *Load = dyn_cast<LoadInst>(I)) {
      for (const User *U :
           getUnderlyingObject(Load->getPointerOperand())->users())
        if (const auto *Store = dyn_cast<StoreInst>(U))
          Open.insert(Store->getValueOperand());
        else if (isa<CallInst>(U))
          Open.insert(U);
    } else if (!isa<CallInst>(I)) {
      Open.insert(I->op_begin(), I->op_end());
    }
  }
  return false;
}

bool LeavingBlocks::contains(const BasicBlock &Block) const {
  if (!Dominators.isReachableFromEntry(&Block))
    return false;
  for (const SourceLoop *L = Source.Innermost[Source.Places.lookup(&Block)]; L;
       L = L->Parent) {
    const BasicBlock &Start = *Source.Blocks[L->First];
    const Loop *Known = Loops.getLoopFor(&Start);
    if (!Known || Known->getHeader() != &Start)
      continue;
    if (Known->contains(&Block) ? decidesExit(Block, *Known)
                                : isBreak(Block, *L))
      return true;
  }
  return false;
}
