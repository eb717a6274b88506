//===- SharedAddresses.cpp - Equal addresses are one value ----------------===//
//
// To split constant offsets off addresses leaves the rest once for each access.
// Whoever compares addresses then has to prove that they are equal.
//
//===----------------------------------------------------------------------===//

#include "Passes.h"
#include "Transforms/Vectorize/Vectorizers.h"
#include "llvm/ADT/Hashing.h"
#include "llvm/IR/Function.h"
#include "llvm/IR/Instructions.h"
#include "llvm/Pass.h"

using namespace llvm;

namespace {
class SharedAddresses : public FunctionPass {
public:
  static char ID;
  SharedAddresses() : FunctionPass(ID) {}
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.setPreservesCFG();
  }
  bool runOnFunction(Function &F) override;
};
} // namespace

char SharedAddresses::ID;
INITIALIZE_PASS(SharedAddresses, "kgpu-shared-addresses",
                "Join equal addresses", false, false)

FunctionPass *llvm::createSharedAddressesPass() { return new SharedAddresses; }

static unsigned getHash(const Instruction &I) {
  return hash_combine(I.getOpcode(), I.getType(),
                      hash_combine_range(I.value_op_begin(), I.value_op_end()));
}

static bool shareAddresses(BasicBlock &BB) {
  // Of those with equal hashes, the first one is enough.
  DenseMap<unsigned, Instruction *> Known;
  bool Changed = false;
  for (Instruction &I : make_early_inc_range(BB)) {
    if (!isa<GetElementPtrInst>(I) && !isa<SExtInst>(I) && !isa<ZExtInst>(I))
      continue;
    const auto [Place, IsNew] = Known.try_emplace(getHash(I) / 2, &I);
    if (IsNew || !I.isIdenticalToWhenDefined(Place->second))
      continue;
    Place->second->andIRFlags(&I);
    I.replaceAllUsesWith(Place->second);
    I.eraseFromParent();
    Changed = true;
  }
  return Changed;
}

bool SharedAddresses::runOnFunction(Function &F) {
  bool Changed = false;
  for (BasicBlock &BB : F)
    Changed |= shareAddresses(BB);
  return Changed;
}
