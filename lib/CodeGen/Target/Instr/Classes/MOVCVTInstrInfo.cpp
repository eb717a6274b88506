//===- MOVCVTInstrInfo.cpp - Moves and conversions ------------------------===//

#include "CodeGen/Target/Instr/Classes/MOVCVTInstrInfo.h"
#include "CodeGen/State/RegisterHints.h"
#include "CodeGen/Target/KGPUTargetMachine.h"
#include "llvm/MC/MCInst.h"

using namespace llvm;
using namespace llvm::KGPU;

using Base = KGPUInstrInfoBase;
using RegInfo = KGPURegisterInfo;

//===----------------------------------------------------------------------===//
// Data types
//===----------------------------------------------------------------------===//

unsigned MOVCVTInstrInfo::getSrcDataType(const MachineInstr &MI) {
  // The second-to-last operand holds both types, packed by getCVTTypes: 0x0203 is source type 2
  // and destination type 3. The shift binds tighter than the mask, so this takes bits 8 to 15.
  if (isCVTInstr(MI))
    return getCVTTypeOpd(MI) >> 8 & 0xFF;
  InstrKind K(MI);
  // A plain move has one type, kept in the properties of its opcode, for both sides. This is why
  // getDstDataType can fall back on this function.
  return K.getClass() == KIC_MOV ? K.get(MOV::Type) : KGPU_DT_INVALID;
}

unsigned MOVCVTInstrInfo::getDstDataType(const MachineInstr &MI) {
  return isCVTInstr(MI) ? getCVTTypeOpd(MI) & 0xFF : getSrcDataType(MI);
}

unsigned MOVCVTInstrInfo::getSrcDataType(const MCInst *MI) {
  // An MCInst has no count of explicit operands, so the descriptor's count locates the types. With
  // 4 declared operands they are operand 2, before the modifier word.
  InstrKind K(MI->getOpcode());
  if (isCVTInstr(K))
    return MI->getOperand(K.getDesc().getNumOperands() - 2).getImm() >> 8 &
           0xFF;
  return K.getClass() == KIC_MOV ? K.get(MOV::Type) : KGPU_DT_INVALID;
}

static bool isIntType(unsigned Type) {
  // Depends on the order of KGPU_DATA_TYPE: the integer types must stay contiguous between these
  // two.
  return Type >= KGPU_DT_U16 && Type <= KGPU_DT_S8_32;
}

bool MOVCVTInstrInfo::isIntCVTInstr(const MachineInstr &MI) {
  // The destination has a tighter limit than the source. Types after S32, up to S8_32, are
  // accepted as source but not as destination.
  return isCVTInstr(MI) && isIntType(getSrcDataType(MI)) &&
         isIntType(getDstDataType(MI)) && getDstDataType(MI) <= KGPU_DT_S32;
}

bool MOVCVTInstrInfo::isSatAvail(KGPU_DATA_TYPE Src, KGPU_DATA_TYPE Dst) {
  // A pair is listed if the source has values outside the destination's range. U16 to S16 is,
  // since 40000 exceeds 32767; U16 to U32 isn't, since each value fits. S32 to U32 is, because of
  // negative numbers.
  switch (Src) {
  case KGPU_DT_F16:
  case KGPU_DT_F32:
    return Dst >= KGPU_DT_U16 && Dst <= KGPU_DT_S32;
  case KGPU_DT_U16:
    return Dst == KGPU_DT_S16;
  case KGPU_DT_U32:
    return Dst == KGPU_DT_U16 || Dst == KGPU_DT_S16 || Dst == KGPU_DT_S32;
  case KGPU_DT_S16:
  case KGPU_DT_S32:
    return Dst == KGPU_DT_U16 || Dst == KGPU_DT_U32 || Dst == KGPU_DT_S16;
  default:
    return false;
  }
}

//===----------------------------------------------------------------------===//
// Registers
//===----------------------------------------------------------------------===//

bool MOVCVTInstrInfo::isVRegMoveInstr(const MachineInstr &MI) {
  // Only forms with a register as source qualify. COPY can also involve physical registers, so the
  // operands need the checks below.
  if (!InstrKind(MI).is(TargetOpcode::COPY, FMOVrr, HFMOVrr, IMOVrr, HIMOVrr))
    return false;
  // Operand 0 is the destination and operand 1 the source. isReg has to come first, because getReg
  // is only valid for register operands.
  for (unsigned I : {0, 1}) {
    const MachineOperand &MO = MI.getOperand(I);
    if (!MO.isReg() || !MO.getReg().isVirtual() ||
        !KGPUOperandQueries::isGeneralReg(MI, MO.getReg()))
      return false;
  }
  return true;
}

unsigned MOVCVTInstrInfo::getScalarOpcode(const MachineInstr &MI) {
  // In moves of several registers, the operand at the position of a conversion's types holds the
  // scalar opcode instead.
  return InstrKind(MI).has(MOV::Multi) ? getCVTTypeOpd(MI) : MI.getOpcode();
}

static void appendRegs(SmallVectorImpl<unsigned> &Regs,
                       const MachOpdSet &Operand) {
  // An operand that isn't a register adds nothing. The list isn't cleared, so registers go after
  // those that the caller already has in it.
  for (unsigned I = 0; Operand.isReg() && I != Operand.getNumElems(); ++I)
    Regs.push_back(Operand.getReg(I));
}

void MOVCVTInstrInfo::getDstRegs(SmallVectorImpl<unsigned> &Regs,
                                 const MachineInstr &MI) {
  for (unsigned N = 0, E = Base::getNumISADstOpds(MI); N != E; ++N)
    appendRegs(Regs, Base::getISADstOpd(MI, N));
}

void MOVCVTInstrInfo::getSrcRegs(SmallVectorImpl<unsigned> &Regs,
                                 const MachineInstr &MI) {
  for (unsigned N = 0, E = Base::getNumISASrcOpds(MI); N != E; ++N)
    appendRegs(Regs, Base::getISASrcOpd(MI, N));
}

//===----------------------------------------------------------------------===//
// Builders
//===----------------------------------------------------------------------===//

static MachineInstrBuilder buildBefore(MachineBasicBlock &MBB,
                                       MachineBasicBlock::iterator I,
                                       unsigned Opcode, Register Dst) {
  // The new instruction gets an empty debug location, so it isn't attributed to a source line.
  const TargetInstrInfo &TII = *MBB.getParent()->getSubtarget().getInstrInfo();
  return BuildMI(MBB, I, DebugLoc(), TII.get(Opcode), Dst);
}

MachineInstr *MOVCVTInstrBuilder::buildMove(MachineBasicBlock &MBB,
                                            MachineBasicBlock::iterator I,
                                            Register Dst,
                                            const MachineOperand &Src,
                                            unsigned Opcode) {
  // 0 can stand for "no choice" because it is the opcode of PHI in LLVM, never that of a move.
  if (!Opcode) {
    const TargetRegisterClass *RC = KGPUOperandQueries::getRegClass(MBB, Dst);
    // The class of hardware registers doesn't tell which move to use, so the caller has to name
    // the opcode.
    KCLC_ASSERT(RC != &HWRCRegClass &&
                "Specify MoveOpc for hardware registers");
    if (RC == &FullRCRegClass)
      Opcode = Src.isReg() ? FMOVrr : FMOVri;
    else
      Opcode = Src.isReg() ? HFMOVrr : HFMOVri;
  }
  MachineInstrBuilder MIB = buildBefore(MBB, I, Opcode, Dst);
  // Passing only the register leaves behind flags such as kill, which belong to the instruction
  // that Src comes from. Other operands are copied whole.
  if (Src.isReg())
    MIB.addReg(Src.getReg());
  else
    MIB.add(Src);
  return MIB.addImm(Mod::Default);
}

MachineInstr *MOVCVTInstrBuilder::buildHalfMove(MachineBasicBlock &MBB,
                                                MachineBasicBlock::iterator I,
                                                Register Dst, Register Src) {
  // The source alone decides the direction. HW_TREG32 is compared first, so that no class is
  // looked up for this physical register.
  const bool IsBack = Src == HW_TREG32 || KGPUOperandQueries::getRegClass(
                                              MBB, Src) == &FullRCRegClass;
  // The types must be second to last, before the modifier word, where getCVTTypeOpd looks for
  // them. Unsigned types give the zero extension: 0xFFFF becomes 0x0000FFFF, where signed ones
  // would give 0xFFFFFFFF.
  return buildBefore(MBB, I, CVTr, Dst)
      .addReg(Src)
      .addImm(IsBack ? MOVCVTInstrInfo::getCVTTypes(KGPU_DT_U32, KGPU_DT_U16)
                     : MOVCVTInstrInfo::getCVTTypes(KGPU_DT_U16, KGPU_DT_U32))
      .addImm(Mod::Default);
}
