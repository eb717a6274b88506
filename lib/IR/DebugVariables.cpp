//===- DebugVariables.cpp - Reduce debug information to locations ---------===//

#include "IR/DebugVariables.h"
#include "llvm/ADT/STLExtras.h"
#include "llvm/IR/DebugInfoMetadata.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/Module.h"

using namespace llvm;

static bool isDebugIntrinsic(const Function &F) {
  switch (F.getIntrinsicID()) {
  case Intrinsic::dbg_addr:
  case Intrinsic::dbg_declare:
  case Intrinsic::dbg_label:
  case Intrinsic::dbg_value:
    return true;
  default:
    return false;
  }
}

static bool hasOnlyLocations(const MDNode &LoopID) {
  // The first operand of a loop ID is the node itself and has to be skipped. An ID with any other
  // property, such as an unrolling hint, is kept.
  return all_of(drop_begin(LoopID.operands()), [](const MDOperand &Property) {
    return isa<DILocation>(Property);
  });
}

void KGPU::removeDebugVariables(Module &M) {
  // Without compile units the module has no debug information to reduce.
  if (!M.getNamedMetadata("llvm.dbg.cu"))
    return;
  for (Function &F : make_early_inc_range(M)) {
    for (BasicBlock &Block : F) {
      Instruction *End = Block.getTerminator();
      const MDNode *ID = End->getMetadata(LLVMContext::MD_loop);
      if (ID && hasOnlyLocations(*ID))
        End->setMetadata(LLVMContext::MD_loop, nullptr);
    }
    if (!isDebugIntrinsic(F))
      continue;
    // An intrinsic's address can't be taken, so every user is a call. They must go before the
    // function, which can't be erased while it has uses.
    for (User *U : make_early_inc_range(F.users()))
      cast<CallInst>(U)->eraseFromParent();
    F.eraseFromParent();
  }
}
