//===- UseReplacement.cpp - Replace and erase values ----------------------===//

#include "IR/Rewrite/UseReplacement.h"
#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "IR/Metadata/VectorComponent.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/Module.h"

using namespace llvm;

static constexpr const char *PreserveKind = "preserve";
static constexpr const char *PreparedList = "kgpu.iselprepare.done";

static bool dropsOperands(const User &U) {
  auto *Call = dyn_cast<CallInst>(&U);
  return Call && KGPU::isCombine(KGPU::getIntrinsicID(*Call)) &&
         !Call->hasMetadata(PreserveKind) &&
         !Call->getModule()->getNamedMetadata(PreparedList);
}

void KGPU::replaceAllUsesWith(Value &Old, Value &New) {
  for (Use &U : make_early_inc_range(Old.uses()))
    if (dropsOperands(*U.getUser()))
      U.set(UndefValue::get(Old.getType()));
  Old.replaceAllUsesWith(&New);
  VectorComponent::pass(Old, New);
}

bool KGPU::eraseAll(ArrayRef<Instruction *> Dead) {
  for (Instruction *I : Dead) {
    I->replaceAllUsesWith(UndefValue::get(I->getType()));
    I->eraseFromParent();
  }
  return !Dead.empty();
}

void KGPU::markSelectionPrepared(Module &M) {
  M.getOrInsertNamedMetadata(PreparedList);
}
