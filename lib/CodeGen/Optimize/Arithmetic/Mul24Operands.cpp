//===- Mul24Operands.cpp - Whether operands fit 24-bit products -----------===//

#include "CodeGen/Optimize/Arithmetic/Mul24Operands.h"
#include "CodeGen/Optimize/Arithmetic/PlainInstructions.h"
#include "CodeGen/Target/Instr/Classes/MOVCVTInstrInfo.h"
#include "CodeGen/Target/Registers/StartValues.h"

using namespace llvm;
using namespace llvm::KGPU;

// Compares names, not pointers: one operand naming the start value's global is enough, and
// operands that aren't globals are skipped.
bool KGPU::definesLocalIds(const MachineInstr &MI) {
  return KGPUInstrInfo::isFakeMove(MI) &&
         any_of(MI.uses(), [](const MachineOperand &MO) {
           return MO.isGlobal() && MO.getGlobal()->getName() ==
                                       getInfo(StartValue::LocalId).Global;
         });
}

bool KGPU::hasMul24Result(const MachineInstr &MI) {
  // The bounds below hold for the unmodified operation, so other modifiers give a conservative
  // false.
  if (!isPlain(MI))
    return false;
  if (ALU2InstrInfo::isCmpsInstruction(MI))
    return true;
  // A source that isn't an immediate reads as -1, which fails each range test below.
  const auto GetImm = [&](unsigned Src) {
    return MI.getOperand(1 + Src).isImm() ? MI.getOperand(1 + Src).getImm()
                                          : -1;
  };
  switch (MI.getOpcode()) {
  // A mask up to 0x7FFFFF leaves bit 23, the sign, clear; 0x800000 is refused.
  case ANDri:
    return isUInt<23>(GetImm(1));
  case IMOVri:
    return isUInt<23>(GetImm(0));
  // Shifting 32 bits right by 9 leaves 23; by 8, bit 23 could still be set.
  case ISHRri:
    return GetImm(1) > 8;
  case CVTr: {
    const unsigned From = MOVCVTInstrInfo::getSrcDataType(MI),
                   To = MOVCVTInstrInfo::getDstDataType(MI);
    // Float results are bit patterns: 1.0 as F32 is 0x3F800000, beyond 24 bits.
    return To != KGPU_DT_F16 && To != KGPU_DT_F32 &&
           (From == KGPU_DT_U16 || From == KGPU_DT_S16 ||
            From == KGPU_DT_S8_16 || From == KGPU_DT_S8_32);
  }
  default:
    return false;
  }
}
