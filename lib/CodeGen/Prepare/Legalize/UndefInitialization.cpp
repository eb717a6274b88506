//===- UndefInitialization.cpp - Zero for every undefined value -----------===//
//
// What an instruction reads for an undefined value is left over from something
// else. Zeros make every run the same.
//
//===----------------------------------------------------------------------===//

#include "CodeGen/Prepare/PreparePasses.h"
#include "Passes.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Module.h"
#include "llvm/Pass.h"

using namespace llvm;

/// \p C with zeros in place of all that is undefined; \p C itself if nothing
/// is.
static Constant *defineAll(Constant *C) {
  if (isa<UndefValue>(C))
    return Constant::getNullValue(C->getType());
  if (!isa<ConstantVector>(C))
    return C;
  SmallVector<Constant *, 16> Elements;
  for (const Use &Element : C->operands())
    Elements.push_back(defineAll(cast<Constant>(Element)));
  return ConstantVector::get(Elements);
}

namespace {
class KGPUUndefInitialization : public ModulePass {
public:
  static char ID;
  KGPUUndefInitialization() : ModulePass(ID) {}
  StringRef getPassName() const override { return "KGPU Undef Initialization"; }
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.setPreservesCFG();
  }

  bool runOnModule(Module &M) override {
    bool Changed = false;
    for (Function &F : M)
      for (Instruction &I : instructions(F))
        for (Use &Operand : I.operands()) {
          auto *C = dyn_cast<Constant>(Operand);
          Constant *Defined = C ? defineAll(C) : nullptr;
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
