//===- KnownValues.cpp - Known bits of machine registers ------------------===//

#include "CodeGen/Values/KnownValues.h"
#include "CodeGen/Target/Instr/Classes/ALUInstrInfo.h"
#include "CodeGen/Target/Instr/Classes/MOVCVTInstrInfo.h"
#include "CodeGen/Target/KGPUInstrInfo.h"
#include "CodeGen/Target/ModifierWord.h"
#include "Formats/HardwareOpcodes.h"
#include "llvm/ADT/PostOrderIterator.h"
#include "llvm/CodeGen/MachineFunction.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"
#include "llvm/IR/Constants.h"

using namespace llvm;
using namespace llvm::KGPU;

// Computes, in one pass over a function, which bits of its virtual registers are certain to be 0
// or 1. Reverse post-order visits a definition before its users, except along back edges, so the
// operands of an instruction usually have their entries in Values by the time compute() reads them
// through getSource(). getWidth() selects the results to track, and compute() passes on to a
// helper for PHIs, conversions or two-source arithmetic. A register without an entry counts as
// unknown, which is why results without a known bit aren't stored, and why a missing case costs
// precision only.
KnownValues::KnownValues(const MachineFunction &MF) : MRI(MF.getRegInfo()) {
  for (const MachineBasicBlock *Block :
       ReversePostOrderTraversal<const MachineFunction *>(&MF))
    for (const MachineInstr &MI : *Block)
      if (const unsigned Width = getWidth(MI)) {
        const KnownBits Known = compute(MI, Width);
        if (!Known.isUnknown())
          Values.try_emplace(MI.getOperand(0).getReg(), Known);
      } else if (MI.getOpcode() == ULDGA8) {
        // Loads several bytes, each to a 16-bit register.
        for (const MachineOperand &MO : MI.defs())
          Values.try_emplace(MO.getReg(), KnownBits(8).zext(16));
      }
}

// Returns 0 for results that aren't tracked: several definitions, physical registers,
// subregisters, and classes other than these three, such as uniform registers or predicates.
unsigned KnownValues::getWidth(const MachineInstr &MI) const {
  if (MI.getNumExplicitDefs() != 1 || !MI.getOperand(0).isReg() ||
      !MI.getOperand(0).getReg().isVirtual() || MI.getOperand(0).getSubReg())
    return 0;
  const TargetRegisterClass *RC = MRI.getRegClass(MI.getOperand(0).getReg());
  if (RC == &FullRCRegClass)
    return 32;
  // Bytes are in 16-bit registers.
  return RC == &HalfRCRegClass || RC == &ByteRCRegClass ? 16 : 0;
}

// A read at another width than the stored one gives unknown bits, since KnownBits of different
// widths can't be combined.
KnownBits KnownValues::get(Register Reg, unsigned Width) const {
  const auto Found = Values.find(Reg);
  return Found == Values.end() || Found->second.getBitWidth() != Width
             ? KnownBits(Width)
             : Found->second;
}

// Src counts from 0 after the single definition, so source 0 is operand 1. Immediates are cut to
// Width: -1 becomes 0xffff for 16 bits.
KnownBits KnownValues::getSource(const MachineInstr &MI, unsigned Src,
                                 unsigned Width) const {
  const MachineOperand &MO = MI.getOperand(1 + Src);
  if (MO.isImm())
    return KnownBits::makeConstant(APInt(Width, MO.getImm()));
  if (MO.isFPImm()) {
    // Takes the encoding, not the numeric value: 1.0 in single precision is 0x3f800000.
    const APInt Bits = MO.getFPImm()->getValueAPF().bitcastToAPInt();
    return Bits.getBitWidth() == Width ? KnownBits::makeConstant(Bits)
                                       : KnownBits(Width);
  }
  return MO.isReg() && !MO.getSubReg() ? get(MO.getReg(), Width)
                                       : KnownBits(Width);
}

/// The bits that are equal in all incoming values. Those of back edges are
/// unknown, since they are computed later.
KnownBits KnownValues::computePhi(const MachineInstr &Phi,
                                  unsigned Width) const {
  KnownBits Common = getSource(Phi, 0, Width);
  // Incoming values alternate with their blocks, so the values are sources 0, 2, 4 and so on.
  // Incoming 4 and 6 leave bit 2 known as one, bit 1 unknown and the others zero.
  for (unsigned I = 2; I + 1 < Phi.getNumOperands(); I += 2)
    Common = KnownBits::commonBits(Common, getSource(Phi, I, Width));
  return Common;
}

KnownBits KnownValues::computeConversion(const MachineInstr &MI,
                                         unsigned Width) const {
  const unsigned From = MOVCVTInstrInfo::getSrcDataType(MI),
                 To = MOVCVTInstrInfo::getDstDataType(MI);
  const auto IsAnyOf = [](unsigned Type, unsigned A, unsigned B) {
    return Type == A || Type == B;
  };
  if (IsAnyOf(From, KGPU_DT_U16, KGPU_DT_S16) &&
      IsAnyOf(To, KGPU_DT_U32, KGPU_DT_S32) && Width == 32) {
    const KnownBits Half = getSource(MI, 0, 16);
    // The source type alone decides how to extend: 0xffff becomes 0x0000ffff from U16 but
    // 0xffffffff from S16, even if the destination is U32.
    return From == KGPU_DT_U16 ? Half.zext(32) : Half.sext(32);
  }
  if (IsAnyOf(From, KGPU_DT_U32, KGPU_DT_S32) &&
      IsAnyOf(To, KGPU_DT_U16, KGPU_DT_S16) && Width == 16)
    return getSource(MI, 0, 32).trunc(16);
  return From == To ? getSource(MI, 0, Width) : KnownBits(Width);
}

// Returns None if the known bits don't decide the comparison. If A has only its low three bits
// unknown and the others zero, it is at most 7, so an unsigned A < 8 is true.
static Optional<bool> compare(int64_t Mode, bool IsSigned, const KnownBits &A,
                              const KnownBits &B) {
  switch (Mode) {
  case CMP_LT:
    return IsSigned ? KnownBits::slt(A, B) : KnownBits::ult(A, B);
  case CMP_LE:
    return IsSigned ? KnownBits::sle(A, B) : KnownBits::ule(A, B);
  case CMP_GT:
    return IsSigned ? KnownBits::sgt(A, B) : KnownBits::ugt(A, B);
  case CMP_GE:
    return IsSigned ? KnownBits::sge(A, B) : KnownBits::uge(A, B);
  case CMP_EQ:
    return KnownBits::eq(A, B);
  default:
    return KnownBits::ne(A, B);
  }
}

KnownBits KnownValues::computeALU2(const MachineInstr &MI,
                                   unsigned Width) const {
  const unsigned Opcode = InstrKind(MI).getISAOpcode();
  if (ALU2InstrInfo::isCompareInstruction(MI)) {
    KnownBits Truth(Width);
    // The sources are as wide as the result: compute() excludes conversions.
    if (Opcode == ALU2_UCMP || Opcode == ALU2_ICMP)
      if (const Optional<bool> Result =
              compare(MI.getOperand(3).getImm(), Opcode == ALU2_ICMP,
                      getSource(MI, 0, Width), getSource(MI, 1, Width)))
        return KnownBits::makeConstant(APInt(Width, *Result));
    // Even an undecided comparison of this kind, including one of floats, has zeros in all bits
    // but the lowest.
    if (ALU2InstrInfo::isCmpsInstruction(MI))
      Truth.Zero = ~APInt(Width, 1);
    return Truth;
  }
  const KnownBits A = getSource(MI, 0, Width), B = getSource(MI, 1, Width);
  // Must only be called if B is constant, as getConstant() requires that. The mask keeps the
  // amount below the width: 33 becomes 1 for 32 bits.
  const auto Amount = [&] {
    return KnownBits::makeConstant(B.getConstant() & (Width - 1));
  };
  switch (Opcode) {
  case ALU2_AND:
    return A & B;
  case ALU2_OR:
    return A | B;
  case ALU2_XOR:
    return A ^ B;
  case ALU2_UADD:
  case ALU2_IADD:
    // Sums may wrap around, so nothing can be concluded from the signs of the operands.
    return KnownBits::computeForAddSub(/*Add=*/true, /*NSW=*/false, A, B);
  case ALU2_USUB:
  case ALU2_ISUB:
    return KnownBits::computeForAddSub(/*Add=*/false, /*NSW=*/false, A, B);
  case ALU2_UMIN:
    return KnownBits::umin(A, B);
  case ALU2_IMIN:
    return KnownBits::smin(A, B);
  case ALU2_UMAX:
    return KnownBits::umax(A, B);
  case ALU2_IMAX:
    return KnownBits::smax(A, B);
  case ALU2_UMULL:
    // Multiplies only the low halves of the sources: 0x10003 times 2 gives 6.
    return Width == 32
               ? KnownBits::mul(A.trunc(16).zext(32), B.trunc(16).zext(32))
               : KnownBits(Width);
  case ALU2_ISHL:
    return B.isConstant() ? KnownBits::shl(A, Amount()) : KnownBits(Width);
  case ALU2_ISHR:
    return B.isConstant() ? KnownBits::lshr(A, Amount()) : KnownBits(Width);
  case ALU2_ASHR:
    return B.isConstant() ? KnownBits::ashr(A, Amount()) : KnownBits(Width);
  default:
    return KnownBits(Width);
  }
}

KnownBits KnownValues::compute(const MachineInstr &MI, unsigned Width) const {
  if (MI.isPHI())
    return computePhi(MI, Width);
  if (MI.isCopy())
    return getSource(MI, 0, Width);
  // Has to precede the check of mayLoadOrStore() below, which gives up on loads. Only the low 8
  // bits are unknown.
  if (KGPUInstrInfo::isLoadZeroExtend(MI))
    return KnownBits(8).zext(Width);
  // With one of these modifiers, the result is no longer that of the plain operation on the
  // sources, so nothing is assumed about it.
  constexpr uint64_t Changes = Mod::SrcMod[0].mask() | Mod::SrcMod[1].mask() |
                               Mod::SrcMod[2].mask() | Mod::Shr | Mod::Sat |
                               Mod::DestConvert | Mod::Rpt.mask();
  if (!KGPUInstrInfo::isALU(MI) || MI.mayLoadOrStore() ||
      KGPUInstrInfo::isRelAddrInstruction(MI) ||
      KGPUInstrInfo::getModifierVal(MI) & Changes)
    return KnownBits(Width);
  switch (KGPUInstrInfo::getInstrClass(MI)) {
  case KIC_MOV:
    if (MOVCVTInstrInfo::isCVTInstr(MI))
      return computeConversion(MI, Width);
    return InstrKind(MI).is(IMOVri, IMOVrr, HIMOVri, HIMOVrr, FMOVri, FMOVrr,
                            HFMOVri, HFMOVrr)
               ? getSource(MI, 0, Width)
               : KnownBits(Width);
  case KIC_ALU2:
    return computeALU2(MI, Width);
  case KIC_ALU3:
    // Source 1 is ignored, so only bits on which sources 0 and 2 agree are known: for 1 and 3, bit
    // 1 is unknown.
    return InstrKind(MI).is(BSELECTrrr, HBSELECTrrr)
               ? KnownBits::commonBits(getSource(MI, 0, Width),
                                       getSource(MI, 2, Width))
               : KnownBits(Width);
  default:
    return KnownBits(Width);
  }
}
