//===- IndexedElements.cpp - Keep passes off indexed vectors --------------===//
//
// An instruction may read or write an element of a vector at a place that only
// the running program knows. It names no more than the first register, so two
// reads look the same although an element has changed in between.
//
//===----------------------------------------------------------------------===//

#include "CodeGen/Optimize/IndexedElements.h"
#include "CodeGen/Target/KGPUInstrInfo.h"
#include "llvm/CodeGen/MachineFunctionPass.h"

using namespace llvm;

static constexpr StringLiteral Mark = "kgpu-indexed-elements";

namespace {
class IndexedElementsGuard : public MachineFunctionPass {
public:
  static inline char ID = 0;
  explicit IndexedElementsGuard(bool Begin)
      : MachineFunctionPass(ID), Begin(Begin) {}
  StringRef getPassName() const override {
    return "Keep passes off indexed vectors";
  }
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.setPreservesAll();
    MachineFunctionPass::getAnalysisUsage(AU);
  }
  bool runOnMachineFunction(MachineFunction &MF) override;

private:
  const bool Begin;
};
} // namespace

static bool indexesRegisters(const MachineFunction &MF) {
  return any_of(MF, [](const MachineBasicBlock &Block) {
    return any_of(Block, [](const MachineInstr &MI) {
      return KGPUInstrInfo::isRelAddrInstruction(MI);
    });
  });
}

bool IndexedElementsGuard::runOnMachineFunction(MachineFunction &MF) {
  Function &F = MF.getFunction();
  if (!Begin && F.hasFnAttribute(Mark)) {
    F.removeFnAttr(Mark);
    F.removeFnAttr(Attribute::OptimizeNone);
  } else if (Begin && !F.hasOptNone() && indexesRegisters(MF)) {
    F.addFnAttr(Mark);
    F.addFnAttr(Attribute::OptimizeNone);
  }
  return false;
}

FunctionPass *llvm::createIndexedElementsGuard(bool Begin) {
  return new IndexedElementsGuard(Begin);
}
