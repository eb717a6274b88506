//===- RepeatedExchanges.cpp - Values that lanes exchange twice -----------===//

#include "CodeGen/Prepare/Selection/RepeatedExchanges.h"
#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "llvm/IR/Instructions.h"

using namespace llvm;

/// Whether \p Call moves a value between lanes and does nothing else.
static bool isExchange(const CallInst &Call) {
  switch (KGPU::getIntrinsicID(Call)) {
  case Intrinsic::kgpu_fshuffle:
  case Intrinsic::kgpu_ishuffle:
  case Intrinsic::kgpu_sub_group_broadcast_float:
  case Intrinsic::kgpu_sub_group_broadcast_int:
    return true;
  default:
    return false;
  }
}

bool KGPU::mergeRepeatedExchanges(Function &F) {
  // Who has more of them in one block hardly repeats the first ones.
  constexpr unsigned MostKnown = 64;
  SmallVector<CallInst *, MostKnown> Known;
  bool Changed = false;
  for (BasicBlock &Block : F) {
    Known.clear();
    for (Instruction &I : make_early_inc_range(Block)) {
      auto *Call = dyn_cast<CallInst>(&I);
      if (!Call)
        continue;
      if (!isExchange(*Call)) {
        // Lanes may end there.
        if (Call->isConvergent() && Call->getType()->isVoidTy())
          Known.clear();
        continue;
      }
      auto *Same = find_if(Known, [Call](const CallInst *Earlier) {
        return Earlier->isIdenticalTo(Call);
      });
      if (Same != Known.end()) {
        Call->replaceAllUsesWith(*Same);
        Call->eraseFromParent();
        Changed = true;
      } else if (Known.size() != MostKnown) {
        Known.push_back(Call);
      }
    }
  }
  return Changed;
}
