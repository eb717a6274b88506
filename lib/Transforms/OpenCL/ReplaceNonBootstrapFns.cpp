//===- ReplaceNonBootstrapFns.cpp - Fold queries of chip properties -------===//
//
// Libraries are compiled for all chips, and call intrinsics to query the chip's
// properties. Once a library is linked to a program, these calls are constants.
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

/// The result of all calls of \p F. Returns null if \p F isn't a query.
static Constant *getQueryResult(const Function &F) {
  const auto Result = [&](unsigned Value) {
    return ConstantInt::get(F.getReturnType(), Value);
  };
  switch (KGPU::getIntrinsicID(F)) {
  case Intrinsic::workaround_mask:
    return Result(0);
  case Intrinsic::kgpu_with_fp16_denorm_support:
    return Result(getTargetFeatureFlag(KF_FLUSH_DENORM_LOWERING));
  case Intrinsic::flt_rounds:
    return Result(1); // Rounds to nearest.
  default:
    return nullptr;
  }
}

bool ReplaceNonBootstrapFns::runOnModule(Module &M) {
  bool Changed = false;
  for (Function &F : make_early_inc_range(M)) {
    Constant *Result = getQueryResult(F);
    if (!Result)
      continue;
    for (User *U : make_early_inc_range(F.users())) {
      U->replaceAllUsesWith(Result);
      cast<CallInst>(U)->eraseFromParent();
    }
    F.eraseFromParent();
    Changed = true;
  }
  return Changed;
}

char ReplaceNonBootstrapFns::ID;
INITIALIZE_PASS(ReplaceNonBootstrapFns, "kgpu-chip-questions",
                "Fold queries of chip properties", false, false)

ModulePass *llvm::createReplaceNonBootstrapFnsPass() {
  return new ReplaceNonBootstrapFns;
}
