//===- ReplaceNonBootstrapFns.cpp - Questions about the chip --------------===//
//
// Libraries are compiled for all chips; what they ask is known once they are
// part of a program.
//
//===----------------------------------------------------------------------===//

#include "Chip/TargetFeatures.h"
#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "Passes.h"
#include "Transforms/OpenCL/OpenCLPasses.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/Module.h"
#include "llvm/Pass.h"

using namespace llvm;

namespace {
class ReplaceNonBootstrapFns : public ModulePass {
public:
  static char ID;
  ReplaceNonBootstrapFns() : ModulePass(ID) {}
  bool runOnModule(Module &M) override;
  StringRef getPassName() const override {
    return "OpenCL Non-Bootstrap Function Replacement Pass";
  }
};
} // namespace

/// The value of every call of \p F; null for other functions.
static Constant *getAnswer(const Function &F) {
  const auto Answer = [&](unsigned Value) {
    return ConstantInt::get(F.getReturnType(), Value);
  };
  switch (KGPU::getIntrinsicID(F)) {
  case Intrinsic::workaround_mask:
    return Answer(0);
  case Intrinsic::kgpu_with_fp16_denorm_support:
    return Answer(getTargetFeatureFlag(KF_FLUSH_DENORM_LOWERING));
  case Intrinsic::flt_rounds:
    return Answer(1); // To the nearest.
  default:
    return nullptr;
  }
}

bool ReplaceNonBootstrapFns::runOnModule(Module &M) {
  bool Changed = false;
  for (Function &F : make_early_inc_range(M)) {
    Constant *Answer = getAnswer(F);
    if (!Answer)
      continue;
    for (User *U : make_early_inc_range(F.users())) {
      U->replaceAllUsesWith(Answer);
      cast<CallInst>(U)->eraseFromParent();
    }
    F.eraseFromParent();
    Changed = true;
  }
  return Changed;
}

char ReplaceNonBootstrapFns::ID;
INITIALIZE_PASS(ReplaceNonBootstrapFns, "kgpu-chip-questions",
                "Questions about the chip", false, false)

ModulePass *llvm::createReplaceNonBootstrapFnsPass() {
  return new ReplaceNonBootstrapFns;
}
