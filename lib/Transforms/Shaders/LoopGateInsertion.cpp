//===- LoopGateInsertion.cpp - Insert reconvergence gates into loops ------===//
//
// A loop gate is a block at the end of each iteration in which all lanes of the
// loop reconverge (LoopGates.h). This pass adds one to each loop in which lanes
// communicate, by atomic or volatile accesses whose result is used, or by
// operations that depend on the active lanes. Two examples:
//
//   // A lock.                             // A waterfall loop.
//   while (!done)                          for (;;)
//     if (exchange(lock, 1) == 0) {          if (broadcast_first(key) == key) {
//       ...                                    n = reduce_add(1);
//       exchange(lock, 0);                     break;
//       done = true;                         }
//     }
//
// Without a gate, LLVM's passes can sink the code of a lane's last iteration
// out of the loop. There, a lane waits for all others before it releases the
// lock, and they wait for the lock. In the second loop, reduce_add would add up
// lanes with different keys.
//
// Before it adds gates, the pass moves code that needs all lanes, such as
// barriers, out of the exit blocks of loops (LoopExitSplitting.h).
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

/// Finds instructions for which a predicate holds, also in called functions.
class Search {
public:
  explicit Search(bool (*Predicate)(const Instruction &))
      : Predicate(Predicate) {}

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
    return Predicate(I) || (Callee && finds(*Callee));
  }

private:
  bool (*Predicate)(const Instruction &);
  DenseMap<const Function *, bool> Functions;
};

} // namespace

char LoopGateInsertion::ID;
INITIALIZE_PASS(LoopGateInsertion, "kgpu-loop-gate-insertion",
                "Insert reconvergence gates into loops", false, false)

ModulePass *llvm::createLoopGateInsertionPass() {
  return new LoopGateInsertion;
}

/// Whether \p I may return memory that other lanes have written.
static bool readsSharedMemory(const Instruction &I) {
  return !I.use_empty() &&
         (I.isAtomic() || I.isVolatile() || isAtomicInstruction(I));
}

static bool needsAllLanes(const Instruction &I) {
  return isImplicitGradientInstruction(I) ||
         (isSharedInstruction(I) && !isAtomicInstruction(I));
}

/// Whether lanes communicate at \p I.
static bool communicates(const Instruction &I) {
  return readsSharedMemory(I) ||
         isSubgroupInstructionThatDependsOnWhoAreActive(I);
}

bool LoopGateInsertion::runOnModule(Module &M) {
  Search Communication(communicates), AllLanes(needsAllLanes);
  bool Changed = false;
  for (Function &F : M) {
    if (!Communication.finds(F))
      continue;
    Changed |= KGPU::splitLoopExits(
        F, [&](const Instruction &I) { return AllLanes.finds(I); });
    Changed |= KGPU::addLoopGates(
        F, [&](const BasicBlock &Block) { return Communication.finds(Block); });
  }
  return Changed;
}
