//===- IntrinsicDCE.cpp - Dead code elimination, also of the GPU's calls --===//
//
// A program's record tells the driver which inputs, constants and buffers to
// provide. What only a result that nobody reads asks for is not among them.
//
// LLVM's own pass keeps calls that say that they touch memory, as those do that
// must stay with the lanes around them.
//
//===----------------------------------------------------------------------===//

#include "IR/Intrinsics/InstructionQueries.h"
#include "Passes.h"
#include "Transforms/Scalar/ScalarPasses.h"
#include "llvm/ADT/SetVector.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Instructions.h"
#include "llvm/Pass.h"
#include "llvm/Transforms/Utils/Local.h"

using namespace llvm;

namespace {
class IntrinsicDCE : public FunctionPass {
public:
  static char ID;
  IntrinsicDCE() : FunctionPass(ID) {}
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.setPreservesCFG();
  }
  bool runOnFunction(Function &F) override;
};
} // namespace

char IntrinsicDCE::ID;
INITIALIZE_PASS(IntrinsicDCE, "kgpu-intrinsic-dce",
                "Erase results that nobody reads", false, false)

FunctionPass *llvm::createIntrinsicDCEPass() { return new IntrinsicDCE; }

static bool isUnread(Instruction &I) {
  return I.use_empty() &&
         (isInstructionTriviallyDead(&I) || KGPUIntrinsicCanBeDeleted(I));
}

bool IntrinsicDCE::runOnFunction(Function &F) {
  SmallSetVector<Instruction *, 16> Unread;
  for (Instruction &I : instructions(F))
    if (isUnread(I))
      Unread.insert(&I);
  const bool Changed = !Unread.empty();
  while (!Unread.empty()) {
    Instruction *I = Unread.pop_back_val();
    salvageDebugInfo(*I);
    for (Use &Operand : I->operands()) {
      auto *Read = dyn_cast<Instruction>(Operand);
      Operand = nullptr;
      if (Read && isUnread(*Read))
        Unread.insert(Read);
    }
    I->eraseFromParent();
  }
  return Changed;
}
