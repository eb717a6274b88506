//===- OperandForms.cpp - Opcodes for other forms of operands -------------===//

#include "CodeGen/Target/Instr/OperandForms.h"
#include "CodeGen/Target/KGPUInstrInfo.h"
#include "llvm/CodeGen/MachineFunction.h"

using namespace llvm;

unsigned KGPU::getVariantOpcode(const MachineInstr &MI, unsigned Src,
                                char Form) {
  const TargetInstrInfo &TII = *MI.getMF()->getSubtarget().getInstrInfo();
  const unsigned Opcode = MI.getOpcode(),
                 NumSources = KGPUInstrInfo::getNumISASrcOpds(MI);
  std::string Name = TII.getName(Opcode).str();
  if (Src >= NumSources || Name.size() <= NumSources)
    return 0;
  Name[Name.size() - NumSources + Src] = Form;
  // Opcodes are sorted by name, so all forms of an operation are near each
  // other.
  constexpr unsigned MaxForms = 14;
  for (unsigned I = Opcode - MaxForms; I <= Opcode + MaxForms; ++I)
    if (I < TII.getNumOpcodes() && TII.getName(I) == Name)
      return I;
  return 0;
}
