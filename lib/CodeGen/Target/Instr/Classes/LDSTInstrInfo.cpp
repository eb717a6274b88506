//===- LDSTInstrInfo.cpp - Loads, stores, atomics and images --------------===//

#include "CodeGen/Target/Instr/Classes/LDSTInstrInfo.h"

using namespace llvm;
using namespace llvm::KGPU;

/// Returns the data length of instructions that have no operand for it, or 0
/// for all others.
static unsigned getFixedDataLength(unsigned Opcode) {
  switch (Opcode) {
  case GETSPID:
  case GETWID:
  case RESLAYOUTi:
  case RESLAYOUTr:
    return 1;
  case RESBASEi:
  case RESBASEr:
  case RESFMTi:
  case RESFMTr:
    return 2;
  case RESINFOi:
  case RESINFOr:
    return 3;
  case PIPCr:
  case PIPCw:
  case PIPRr:
  case PIPRw:
    return 4;
  case RAY_INTERSECTION:
    return 5;
  case TREE_TRAVERSAL:
    return 13;
  case FLDL_BLK:
  case HFLDL_BLK:
    return 32;
  default:
    return 0;
  }
}

unsigned LDSTInstrInfo::getDataLength(const MachineInstr &MI) {
  if (unsigned Length = getFixedDataLength(MI.getOpcode()))
    return Length;
  return isAtomic64(MI) ? 2 : MI.getOperand(getLengthMachOpdLoc(MI)).getImm();
}

void LDSTInstrInfo::setDataLength(MachineInstr &MI, unsigned Length) {
  KCLC_ASSERT(!getFixedDataLength(MI.getOpcode()) &&
              "Cannot set length for the instruction");
  MI.getOperand(getLengthMachOpdLoc(MI)).setImm(Length);
}

bool LDSTInstrInfo::isUAV(InstrKind K) {
  return isSTIB(K) || isSTGB(K) || isLDIB(K) || isBufferAtomic(K) ||
         K.has(LDST::BufferLoad) || K.isIn(Family::ResourceQuery);
}

bool LDSTInstrInfo::isTypedUAV(const MachineInstr &MI) {
  if (!isUAV(MI))
    return false;
  int64_t Format = MI.getOperand(getLengthMachOpdLoc(MI) - 1).getImm();
  return Format == 0 || Format == 3;
}

int LDSTInstrInfo::getImmOffsetOperandIndex(unsigned Opcode) {
  KCLC_ASSERT(isLdibStibWithImmOffset(Opcode) &&
              "should be called only for LDIBO/STIBO MI");
  return KGPUInstrInfoBase::getISASrcOpdLoc(Opcode, 3).First;
}

bool LDSTInstrInfo::isLDSTSignExtendCand(InstrKind K) {
  return K.isIn(Family::ConstantLoad) || isSTIB(K) || isBufferAtomic(K) ||
         isLDIB(K);
}
