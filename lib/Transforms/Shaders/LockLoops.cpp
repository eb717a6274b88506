//===- LockLoops.cpp - Loops in which lanes take turns --------------------===//
//
//   while (!done)
//     if (atomicExchange(lock, 1) == 0) {
//       ...
//       atomicExchange(lock, 0);
//       done = true;
//     }
//
// What a lane does in its last iteration has to stay in the loop: the others
// wait for it there. That takes a gate (see LoopGates.h), which loops have no
// use for in which nobody looks at what others have written.
//
//===----------------------------------------------------------------------===//

#include "IR/Intrinsics/InstructionQueries.h"
#include "IR/Rewrite/LoopGates.h"
#include "IR/Rewrite/SourceLoops.h"
#include "Passes.h"
#include "Transforms/Shaders/ShaderPasses.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/IR/Dominators.h"
#include "llvm/IR/Module.h"

using namespace llvm;

namespace {

class LockLoops : public ModulePass {
public:
  static char ID;
  LockLoops() : ModulePass(ID) {}
  bool runOnModule(Module &M) override;
};

/// Looks for instructions of some kind, also in the functions that are called.
class Search {
public:
  explicit Search(bool (*IsWanted)(const Instruction &)) : IsWanted(IsWanted) {}

  bool finds(const BasicBlock &Block) {
    return any_of(Block, [this](const Instruction &I) { return finds(I); });
  }
  bool finds(const Function &F) {
    const auto [Known, IsNew] = Functions.try_emplace(&F, false);
    if (!IsNew)
      return Known->second;
    const bool Found =
        any_of(F, [this](const BasicBlock &Block) { return finds(Block); });
    return Functions[&F] = Found;
  }

private:
  bool finds(const Instruction &I) {
    const auto *Call = dyn_cast<CallInst>(&I);
    const Function *Callee = Call ? Call->getCalledFunction() : nullptr;
    return IsWanted(I) || (Callee && finds(*Callee));
  }

  bool (*IsWanted)(const Instruction &);
  DenseMap<const Function *, bool> Functions;
};

} // namespace

char LockLoops::ID;
INITIALIZE_PASS(LockLoops, "kgpu-lock-loops", "Loops in which lanes take turns",
                false, false)

ModulePass *llvm::createLockLoopsPass() { return new LockLoops; }

/// Whether a lane may learn from \p I what others have written.
static bool looksAtOthers(const Instruction &I) {
  return !I.use_empty() &&
         (I.isAtomic() || I.isVolatile() || isAtomicInstruction(I));
}

static bool needsOtherLanes(const Instruction &I) {
  return isImplicitGradientInstruction(I) ||
         (isSharedInstruction(I) && !isAtomicInstruction(I));
}

/// Whether loops have their blocks side by side, as in the source: a driver's
/// own passes may have moved others between them. Those where lanes need each
/// other must not become a part of the loop.
static bool isInOrder(Function &F, Search &Meetings) {
  const DominatorTree DT(F);
  const LoopInfo Loops(DT);
  const KGPU::SourceLoops Source(F, [](const BasicBlock &) { return false; });
  return all_of(F, [&](const BasicBlock &Block) {
    unsigned Depth = 0;
    for (const KGPU::SourceLoop *L =
             Source.Innermost[Source.Places.lookup(&Block)];
         L; L = L->Parent)
      ++Depth;
    return Depth == Loops.getLoopDepth(&Block) || !Meetings.finds(Block);
  });
}

bool LockLoops::runOnModule(Module &M) {
  Search Looks(looksAtOthers), Meetings(needsOtherLanes);
  bool Changed = false;
  for (Function &F : M)
    if (Looks.finds(F) && isInOrder(F, Meetings))
      Changed |= KGPU::addLoopGates(
          F, [&](const BasicBlock &Block) { return Looks.finds(Block); });
  return Changed;
}
