//===- UseLists.cpp - Finished functions give memory back -----------------===//

#include "CodeGen/Encode/UseLists.h"
#include "llvm/CodeGen/MachineFunctionPass.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"

using namespace llvm;

using UseListHeads = std::unique_ptr<MachineOperand *[]>;

// The member is private, but an explicit instantiation may name it.
template <UseListHeads MachineRegisterInfo::*Member> struct UseLists {
  friend void releaseUseLists(MachineRegisterInfo &MRI) {
    (MRI.*Member).reset();
  }
};
template struct UseLists<&MachineRegisterInfo::PhysRegUseDefLists>;
void releaseUseLists(MachineRegisterInfo &MRI);

namespace {
class UseListRelease : public MachineFunctionPass {
public:
  UseListRelease() : MachineFunctionPass(ID) {}
  StringRef getPassName() const override { return "Use list release"; }
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.setPreservesAll();
    MachineFunctionPass::getAnalysisUsage(AU);
  }
  bool runOnMachineFunction(MachineFunction &MF) override {
    // The encoder may take assembly out again, which has operands.
    if (!MF.hasInlineAsm())
      releaseUseLists(MF.getRegInfo());
    return false;
  }

private:
  static inline char ID = 0;
};
} // namespace

FunctionPass *llvm::createUseListReleasePass() { return new UseListRelease; }
