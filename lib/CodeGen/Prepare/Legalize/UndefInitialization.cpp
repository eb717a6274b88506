//===- UndefInitialization.cpp - Replace undefined operands with zero -----===//
//
// An undefined operand is whatever its register happens to contain. With 0
// instead, a program computes the same in every run.
//
//===----------------------------------------------------------------------===//

#include "CodeGen/Prepare/PreparePasses.h"
#include "Passes.h"
#include "Support/CFGAnalyses.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Module.h"
#include "llvm/Pass.h"

using namespace llvm;

/// Replaces \p C, or the elements of a vector, with 0 if they are undefined.
/// Returns \p C itself if nothing is.
static Constant *replaceUndef(Constant *C) {
  if (isa<UndefValue>(C))
    return Constant::getNullValue(C->getType());
  if (!isa<ConstantVector>(C))
    return C;
  SmallVector<Constant *, 16> Elements;
  for (const Use &Element : C->operands())
    Elements.push_back(replaceUndef(cast<Constant>(Element)));
  return ConstantVector::get(Elements);
}

namespace {
class KGPUUndefInitialization : public ModulePass {
public:
  static char ID;
  KGPUUndefInitialization() : ModulePass(ID) {}
  StringRef getPassName() const override { return "KGPU Undef Initialization"; }
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    KGPU::setPreservesCFG(AU);
  }

  bool runOnModule(Module &M) override {
    bool Changed = false;
    for (Function &F : M)
      for (Instruction &I : instructions(F))
        for (Use &Operand : I.operands()) {
          auto *C = dyn_cast<Constant>(Operand);
          Constant *Defined = C ? replaceUndef(C) : nullptr;
          if (Defined == C)
            continue;
          Operand.set(Defined);
          Changed = true;
        }
    return Changed;
  }
};
} // namespace

char KGPUUndefInitialization::ID;
INITIALIZE_PASS(KGPUUndefInitialization, "KGPUUndefInitialization",
                "Replace Undefs with constants (zero)", false, false)

ModulePass *llvm::createKGPUUndefInitialization() {
  return new KGPUUndefInitialization;
}
