//===- LoopGateInsertion.cpp - Loops in which lanes take turns ------------===//
//
//   while (!done)                       for (;;)
//     if (exchange(lock, 1) == 0) {       if (firstOf(key) == key) {
//       ...                                 n = add(1);
//       exchange(lock, 0);                  break;
//       done = true;                      }
//     }
//
// What a lane does in its last iteration has to stay in the loop: the others
// wait for it there, or must not be counted with those that leave now. That
// takes a gate (see LoopGates.h), which loops have no use for in which nobody
// looks at what others have written, nor asks them.
//
//===----------------------------------------------------------------------===//

#include "IR/Intrinsics/InstructionQueries.h"
#include "IR/Rewrite/LoopGates.h"
#include "Passes.h"
#include "Transforms/Shaders/LoopExitSplitting.h"
#include "Transforms/Shaders/ShaderPasses.h"
#include "llvm/IR/Module.h"

using namespace llvm;

namespace {

class LoopGateInsertion : public ModulePass {
public:
  static char ID;
  LoopGateInsertion() : ModulePass(ID) {}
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

  bool finds(const Instruction &I) {
    const auto *Call = dyn_cast<CallInst>(&I);
    const Function *Callee = Call ? Call->getCalledFunction() : nullptr;
    return IsWanted(I) || (Callee && finds(*Callee));
  }

private:
  bool (*IsWanted)(const Instruction &);
  DenseMap<const Function *, bool> Functions;
};

} // namespace

char LoopGateInsertion::ID;
INITIALIZE_PASS(LoopGateInsertion, "kgpu-loop-gate-insertion",
                "Loops in which lanes take turns", false, false)

ModulePass *llvm::createLoopGateInsertionPass() {
  return new LoopGateInsertion;
}

/// Whether a lane may learn from \p I what others have written.
static bool looksAtOthers(const Instruction &I) {
  return !I.use_empty() &&
         (I.isAtomic() || I.isVolatile() || isAtomicInstruction(I));
}

static bool needsOtherLanes(const Instruction &I) {
  return isImplicitGradientInstruction(I) ||
         (isSharedInstruction(I) && !isAtomicInstruction(I));
}

/// Whether lanes notice each other at \p I.
static bool meetsOthers(const Instruction &I) {
  return looksAtOthers(I) || isSubgroupInstructionThatDependsOnWhoAreActive(I);
}

bool LoopGateInsertion::runOnModule(Module &M) {
  Search Meetings(meetsOthers), Needs(needsOtherLanes);
  bool Changed = false;
  for (Function &F : M) {
    if (!Meetings.finds(F))
      continue;
    Changed |= KGPU::splitLoopExits(
        F, [&](const Instruction &I) { return Needs.finds(I); });
    Changed |= KGPU::addLoopGates(
        F, [&](const BasicBlock &Block) { return Meetings.finds(Block); });
  }
  return Changed;
}
