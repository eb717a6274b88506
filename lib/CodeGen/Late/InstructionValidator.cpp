//===- InstructionValidator.cpp - What instructions must keep to ----------===//
//
// An instruction that breaks one of these rules has an encoding, too, but would
// compute something else.
//
//===----------------------------------------------------------------------===//

#include "CodeGen/Late/AfterAllocation.h"
#include "CodeGen/Target/KGPUInstrInfo.h"
#include "CodeGen/Target/ModifierWord.h"
#include "Support/Recovery.h"
#include "llvm/CodeGen/MachineFunctionPass.h"

using namespace llvm;

namespace {
class InstructionValidator : public MachineFunctionPass {
public:
  static inline char ID = 0;
  InstructionValidator() : MachineFunctionPass(ID) {}
  StringRef getPassName() const override {
    return "KGPU Instruction Validator";
  }
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.setPreservesAll();
    MachineFunctionPass::getAnalysisUsage(AU);
  }
  bool runOnMachineFunction(MachineFunction &MF) override;
};
} // namespace

FunctionPass *llvm::createKGPUInstructionValidator() {
  return new InstructionValidator;
}

static bool isArithmetic(const MachineInstr &MI) {
  const KGPUInstrClass Class = KGPUInstrInfo::getInstrClass(MI);
  return Class == KIC_MOV || Class == KIC_ALU2 || Class == KIC_ALU3;
}

/// Sources that must be general registers.
static bool hasMisplacedConstant(const MachineInstr &MI) {
  for (unsigned I = MI.getNumExplicitDefs(), E = MI.getNumExplicitOperands();
       I < E; ++I) {
    const MachineOperand &MO = MI.getOperand(I);
    if (MO.isReg() && MO.getReg() &&
        KGPURegisterInfo::isConstRegisterClass(
            KGPURegisterInfo::getPhysRegClass(MO.getReg())) &&
        !KGPUInstrInfo::isOpdConstAllowed(MI, I))
      return true;
  }
  return false;
}

/// A repeated instruction names its first registers and accesses those behind
/// them. Passes that move or delete others must see these, too.
static bool hidesRegisters(const MachineInstr &MI) {
  const uint64_t Word = KGPUInstrInfo::getModifierVal(MI);
  const unsigned Repeat = Mod::Rpt.get(Word);
  if (!Repeat || MI.getNumExplicitDefs() != 1)
    return false;
  const auto Accesses = [&](const MachineOperand &First, bool IsDef) {
    return !First.isReg() ||
           KGPURegisterInfo::isNullOrDummyReg(First.getReg()) ||
           any_of(MI.implicit_operands(), [&](const MachineOperand &MO) {
             return MO.isReg() && MO.isDef() == IsDef &&
                    MO.getReg() == First.getReg() + Repeat;
           });
  };
  if (!Accesses(MI.getOperand(0), /*IsDef=*/true))
    return true;
  for (unsigned I = 0; I < 3; ++I)
    if (Mod::SrcRpt[I].get(Word) &&
        !Accesses(MI.getOperand(1 + I), /*IsDef=*/false))
      return true;
  return false;
}

bool InstructionValidator::runOnMachineFunction(MachineFunction &MF) {
  for (const MachineBasicBlock &Block : MF)
    for (const MachineInstr &MI : Block)
      if (isArithmetic(MI)) {
        KCLC_ASSERT(!hasMisplacedConstant(MI) &&
                    "a constant register where only others may stand");
        KCLC_ASSERT(!hidesRegisters(MI) &&
                    "a repetition without operands for all of its registers");
      }
  return false;
}
