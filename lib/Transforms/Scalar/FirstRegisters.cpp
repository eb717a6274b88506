//===- FirstRegisters.cpp - Variables that leave memory first -------------===//

#include "Transforms/Scalar/FirstRegisters.h"
#include "Passes.h"
#include "llvm/ADT/STLExtras.h"
#include "llvm/Analysis/AssumptionCache.h"
#include "llvm/IR/Dominators.h"
#include "llvm/IR/Instructions.h"
#include "llvm/InitializePasses.h"
#include "llvm/Pass.h"
#include "llvm/Transforms/Utils/PromoteMemToReg.h"

using namespace llvm;

namespace {
class FirstRegisters : public FunctionPass {
public:
  static char ID;
  FirstRegisters() : FunctionPass(ID) {}

  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.addRequired<AssumptionCacheTracker>();
    AU.addRequired<DominatorTreeWrapperPass>();
    AU.setPreservesCFG();
  }
  bool runOnFunction(Function &F) override;
};
} // namespace

char FirstRegisters::ID;
INITIALIZE_PASS_BEGIN(FirstRegisters, "kgpu-first-registers",
                      "Variables that leave memory first", false, false)
INITIALIZE_PASS_DEPENDENCY(AssumptionCacheTracker)
INITIALIZE_PASS_DEPENDENCY(DominatorTreeWrapperPass)
INITIALIZE_PASS_END(FirstRegisters, "kgpu-first-registers",
                    "Variables that leave memory first", false, false)

FunctionPass *llvm::createFirstRegistersPass() { return new FirstRegisters; }

static bool isWrittenOnce(const AllocaInst &Variable) {
  return count_if(Variable.users(),
                  [](const User *U) { return isa<StoreInst>(U); }) <= 1;
}

bool FirstRegisters::runOnFunction(Function &F) {
  constexpr unsigned Large = 1000; ///< instructions
  const bool IsLarge = F.getInstructionCount() > Large;
  SmallVector<AllocaInst *, 32> Variables;
  for (Instruction &I : F.getEntryBlock())
    if (auto *Variable = dyn_cast<AllocaInst>(&I))
      if (isAllocaPromotable(Variable) && (IsLarge || isWrittenOnce(*Variable)))
        Variables.push_back(Variable);
  if (Variables.empty())
    return false;
  PromoteMemToReg(Variables,
                  getAnalysis<DominatorTreeWrapperPass>().getDomTree(),
                  &getAnalysis<AssumptionCacheTracker>().getAssumptionCache(F));
  return true;
}
