//===- SharedAddresses.cpp - Equal addresses are one value ----------------===//
//
// To split constant offsets off addresses leaves the rest once for each access.
// Whoever compares addresses then has to prove that they are equal.
//
//===----------------------------------------------------------------------===//

#include "Passes.h"
#include "Transforms/Vectorize/Vectorizers.h"
#include "llvm/ADT/DenseSet.h"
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

namespace {
/// Two are equal if they compute the same from the same.
struct AddressInfo : DenseMapInfo<Instruction *> {
  static unsigned getHashValue(const Instruction *I) {
    return hash_combine(
        I->getOpcode(), I->getType(),
        hash_combine_range(I->value_op_begin(), I->value_op_end()));
  }
  static bool isEqual(const Instruction *A, const Instruction *B) {
    const auto IsMark = [](const Instruction *I) {
      return I == getEmptyKey() || I == getTombstoneKey();
    };
    return A == B ||
           (!IsMark(A) && !IsMark(B) && A->isIdenticalToWhenDefined(B));
  }
};
} // namespace

static bool shareAddresses(BasicBlock &BB) {
  DenseSet<Instruction *, AddressInfo> Known;
  bool Changed = false;
  for (Instruction &I : make_early_inc_range(BB)) {
    if (!isa<GetElementPtrInst>(I) && !isa<SExtInst>(I) && !isa<ZExtInst>(I))
      continue;
    const auto [Place, IsNew] = Known.insert(&I);
    if (IsNew)
      continue;
    (*Place)->andIRFlags(&I);
    I.replaceAllUsesWith(*Place);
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
