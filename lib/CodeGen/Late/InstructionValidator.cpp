//===- InstructionValidator.cpp - Reject illegal instructions -------------===//
//
// Ends the request if an instruction violates a rule of the hardware, rather
// than returning a program with undefined results.
//
//===----------------------------------------------------------------------===//

#include "CodeGen/Late/AfterAllocation.h"
#include "CodeGen/Target/KGPUInstrInfo.h"
#include "Passes.h"
#include "Support/Recovery.h"
#include "llvm/CodeGen/MachineFunctionPass.h"

using namespace llvm;

namespace {
class InstructionValidator : public MachineFunctionPass {
public:
  static inline char ID = 0;
  InstructionValidator() : MachineFunctionPass(ID) {}
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.setPreservesAll();
    MachineFunctionPass::getAnalysisUsage(AU);
  }
  bool runOnMachineFunction(MachineFunction &MF) override;
};
} // namespace

INITIALIZE_PASS(InstructionValidator, "kgpu-instruction-validator",
                "KGPU Instruction Validator", false, false)

FunctionPass *llvm::createKGPUInstructionValidator() {
  return new InstructionValidator;
}

bool InstructionValidator::runOnMachineFunction(MachineFunction &MF) {
  const TargetInstrInfo &TII = *MF.getSubtarget().getInstrInfo();
  StringRef Reason;
  for (const MachineBasicBlock &Block : MF)
    for (const MachineInstr &MI : Block)
      if (!TII.verifyInstruction(MI, Reason))
        KCLC_UNREACHABLE(Reason.data());
  return false;
}
