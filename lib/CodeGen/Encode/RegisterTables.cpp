//===- RegisterTables.cpp - Free register tables of finished functions ----===//

#include "CodeGen/Encode/RegisterTables.h"
#include "Passes.h"
#include "llvm/CodeGen/MachineFunctionPass.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"

using namespace llvm;

template <typename T> static void releaseMemory(T &Member) {
  Member.~T();
  new (&Member) T;
}

// The members are private, but an explicit instantiation may name them.
template <auto... Members> struct RegisterTables {
  friend void releaseRegisterTables(MachineRegisterInfo &MRI) {
    (releaseMemory(MRI.*Members), ...);
  }
};
template struct RegisterTables<&MachineRegisterInfo::PhysRegUseDefLists,
                               &MachineRegisterInfo::VRegInfo,
                               &MachineRegisterInfo::RegAllocHints>;
void releaseRegisterTables(MachineRegisterInfo &MRI);

namespace {
class RegisterTableRelease : public MachineFunctionPass {
public:
  static inline char ID = 0;
  RegisterTableRelease() : MachineFunctionPass(ID) {}
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.setPreservesAll();
    MachineFunctionPass::getAnalysisUsage(AU);
  }
  bool runOnMachineFunction(MachineFunction &MF) override {
    // The encoder may erase inline assembly, which has register operands: see
    // CacheInvalidation.h.
    if (!MF.hasInlineAsm())
      releaseRegisterTables(MF.getRegInfo());
    return false;
  }
};
} // namespace

INITIALIZE_PASS(RegisterTableRelease, "kgpu-register-table-release",
                "Free register tables of finished functions", false, false)

FunctionPass *llvm::createRegisterTableReleasePass() {
  return new RegisterTableRelease;
}
