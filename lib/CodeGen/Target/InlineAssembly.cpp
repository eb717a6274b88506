//===- InlineAssembly.cpp - Queries for INLINEASM instructions ------------===//

#include "CodeGen/Target/InlineAssembly.h"
#include "CodeGen/Target/Registers/KGPURegisterInfo.h"
#include "IR/Metadata/AssemblyLocations.h"
#include "llvm/CodeGen/MachineFunction.h"
#include "llvm/IR/InlineAsm.h"

using namespace llvm;

bool KGPU::invalidatesCache(const MachineInstr &MI) {
  return MI.isInlineAsm() && MI.getOperand(InlineAsm::MIOp_ExtraInfo).getImm() &
                                 Asm_InvalidatesCache;
}

Register KGPU::getManualWaitsMarker() { return HW_NULL1; }

bool KGPU::hasManualWaits(const MachineInstr &MI) {
  return MI.isInlineAsm() &&
         any_of(MI.operands(), [](const MachineOperand &MO) {
           return MO.isReg() && MO.getReg() == getManualWaitsMarker();
         });
}

KGPU::AsmOperand KGPU::getAsmOperand(const MachineInstr &MI, unsigned Number) {
  for (unsigned I = InlineAsm::MIOp_FirstOperand;
       I < MI.getNumOperands() && MI.getOperand(I).isImm();) {
    const unsigned Count =
        InlineAsm::getNumOperandRegisters(MI.getOperand(I).getImm());
    if (!Number--)
      return {Count ? MI.getOperand(I + 1).getReg() : Register(), Count};
    I += 1 + Count;
  }
  return {};
}

void KGPU::reportInAssembly(const MachineInstr &MI, const Twine &Message,
                            unsigned Part, SourceMgr::DiagKind Kind) {
  const auto *Places = find_if(
      MI.operands(), [](const MachineOperand &MO) { return MO.isMetadata(); });
  reportInAssembly(MI.getMF()->getFunction().getContext(),
                   Places == MI.operands_end() ? nullptr
                                               : Places->getMetadata(),
                   Part, Message, Kind);
}

bool KGPU::requiresConstantReg(const MachineOperand &Use) {
  const MachineInstr &MI = *Use.getParent();
  if (!MI.isInlineAsm())
    return false;
  const int Flags = MI.findInlineAsmFlagIdx(MI.getOperandNo(&Use));
  unsigned Class;
  return Flags >= 0 &&
         InlineAsm::hasRegClassConstraint(MI.getOperand(Flags).getImm(),
                                          Class) &&
         (Class == FullCCRegClassID || Class == HalfCCRegClassID);
}
