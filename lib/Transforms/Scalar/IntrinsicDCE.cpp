//===- IntrinsicDCE.cpp - Dead code elimination with GPU intrinsics -------===//
//
// Erases unused instructions, including calls of the GPU's intrinsics: a
// program's record lists the inputs, constants and buffers that the driver has
// to provide, and shouldn't contain any that only dead code reads.
//
// LLVM's own DCE keeps intrinsics that depend on other lanes, since they have
// the attributes of memory accesses.
//
//===----------------------------------------------------------------------===//

#include "IR/Intrinsics/InstructionQueries.h"
#include "Passes.h"
#include "Support/CFGAnalyses.h"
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
    KGPU::setPreservesCFG(AU);
  }
  bool runOnFunction(Function &F) override;
};
} // namespace

char IntrinsicDCE::ID;
INITIALIZE_PASS(IntrinsicDCE, "kgpu-intrinsic-dce",
                "Dead code elimination with GPU intrinsics", false, false)

FunctionPass *llvm::createIntrinsicDCEPass() { return new IntrinsicDCE; }

static bool isDead(Instruction &I) {
  return I.use_empty() &&
         (isInstructionTriviallyDead(&I) || KGPUIntrinsicCanBeDeleted(I));
}

bool IntrinsicDCE::runOnFunction(Function &F) {
  SmallSetVector<Instruction *, 16> Dead;
  for (Instruction &I : instructions(F))
    if (isDead(I))
      Dead.insert(&I);
  const bool Changed = !Dead.empty();
  while (!Dead.empty()) {
    Instruction *I = Dead.pop_back_val();
    salvageDebugInfo(*I);
    for (Use &Operand : I->operands()) {
      auto *Def = dyn_cast<Instruction>(Operand);
      Operand = nullptr;
      if (Def && isDead(*Def))
        Dead.insert(Def);
    }
    I->eraseFromParent();
  }
  return Changed;
}
