//===- OperandQueries.cpp - Operands, their types and widths --------------===//

#include "CodeGen/Target/Instr/OperandQueries.h"
#include "Chip/TargetFeatures.h"
#include "CodeGen/Target/Instr/Classes/ALUInstrInfo.h"
#include "CodeGen/Target/Instr/Classes/MOVCVTInstrInfo.h"
#include "CodeGen/Target/Instr/MemoryQueries.h"
#include "CodeGen/Target/KGPUTargetMachine.h"

using namespace llvm;
using namespace llvm::KGPU;

using Base = KGPUInstrInfoBase;
using RegInfo = KGPURegisterInfo;

StringRef CVTInstTypeOpd::getDataTypeAsmStr(unsigned DataType) {
  static constexpr StringLiteral Names[] = {"f16", "f32", "u16",   "u32",
                                            "s16", "s32", "s8_16", "s8_32"};
  // Numbers past the end of the table give "invalid" instead of reading out of bounds. Names with
  // a width of 16 are at even indices.
  return DataType < std::size(Names) ? StringRef(Names[DataType]) : "invalid";
}

//===----------------------------------------------------------------------===//
// Machine operands
//===----------------------------------------------------------------------===//

bool KGPUOperandQueries::canHaveModifier(const MachineInstr &MI,
                                         unsigned OpNo) {
  KGPUInstrClass Class = InstrKind(MI).getClass();
  // The last explicit operand is the modifier word and can't have modifiers itself: with 4
  // explicit operands, only 0 to 2 qualify. Adding 1 to OpNo, rather than subtracting from the
  // count, avoids wrapping around at 0.
  return Class != KIC_FLOW && Class != KIC_LDST &&
         OpNo + 1 < MI.getNumExplicitOperands();
}

//===----------------------------------------------------------------------===//
// Register classes
//===----------------------------------------------------------------------===//

const TargetRegisterClass *
KGPUOperandQueries::getRegClass(const MachineRegisterInfo &MRI, Register Reg) {
  // A virtual register has its class recorded per function, so MRI must belong to the function
  // that uses Reg. Physical registers don't need it.
  return Reg.isVirtual() ? MRI.getRegClass(Reg) : RegInfo::getPhysRegClass(Reg);
}

const TargetRegisterClass *
KGPUOperandQueries::getRegClass(const MachineInstr &MI, Register Reg) {
  return getRegClass(MI.getMF()->getRegInfo(), Reg);
}

const TargetRegisterClass *
KGPUOperandQueries::getRegClass(const MachineBasicBlock &MBB, Register Reg) {
  return getRegClass(MBB.getParent()->getRegInfo(), Reg);
}

bool KGPUOperandQueries::isConstRegOpd(const MachineInstr &MI,
                                       const MachineOperand &MO) {
  // Register 0 means no register and has no class, so it is filtered out before the lookup.
  return MO.isReg() && MO.getReg() && isConstReg(MI, MO.getReg());
}

bool KGPUOperandQueries::isGPROpd(const MachineInstr &MI, unsigned OpNo) {
  // Compares with the operands that the opcode declares, not those that MI has. The last declared
  // operand is excluded, as are variadic and implicit operands after it.
  if (OpNo + 1 >= MI.getDesc().getNumOperands())
    return false;
  const MachineOperand &MO = MI.getOperand(OpNo);
  return MO.isReg() && MO.getReg() && isGeneralReg(MI, MO.getReg());
}

//===----------------------------------------------------------------------===//
// Types and widths
//===----------------------------------------------------------------------===//

/// Returns the class of the first register of \p Operand, or null if it has
/// none.
static const TargetRegisterClass *getRegClass(const MachineInstr &MI,
                                              const MachOpdSet &Operand) {
  // Only the first register is looked at, so the result stands for the whole operand. Callers must
  // handle null, for example for an immediate.
  if (!Operand.isReg() || !Operand.getNumElems())
    return nullptr;
  return KGPUOperandQueries::getRegClass(MI, Operand.getReg(0));
}

unsigned KGPUOperandQueries::getKGPUDataType(const MachineInstr &MI) {
  InstrKind K(MI);
  switch (K.getClass()) {
  case KIC_MOV:
    return MOVCVTInstrInfo::getSrcDataType(MI);
  case KIC_ALU2:
  case KIC_ALU3:
    return ALU2InstrInfo::getSrcDataType(K);
  case KIC_EFU: {
    // The opcode of an EFU instruction is not consulted; the register class of source 0 decides.
    // The leading colons select the function above, which the member functions of the same name
    // would hide.
    const TargetRegisterClass *RC =
        ::getRegClass(MI, Base::getISASrcOpd(MI, 0));
    return !RC                                         ? KGPU_DT_INVALID
           : RegInfo::isFullPrecisionRegisterClass(RC) ? KGPU_DT_F32
           : RegInfo::isHalfPrecisionRegisterClass(RC) ? KGPU_DT_F16
                                                       : KGPU_DT_INVALID;
  }
  default:
    // All remaining classes, including texture instructions, take the type from this field of the
    // opcode's flags.
    return K.get(LDST::Type);
  }
}

bool KGPUOperandQueries::isHalfSrcInstr(const MachineInstr &MI, unsigned Src) {
  switch (InstrKind(MI).getClass()) {
  case KIC_MOV:
  case KIC_ALU2:
  case KIC_ALU3:
    // Even type numbers stand for half sources. An odd one does not settle the question: control
    // goes on to the register class below, which can still report a half source.
    if (getKGPUDataType(MI) % 2 == 0)
      return true;
    break;
  default:
    break;
  }
  const TargetRegisterClass *RC =
      ::getRegClass(MI, Base::getISASrcOpd(MI, Src));
  return RC && RegInfo::isHalfPrecisionRegisterClass(RC);
}

bool KGPUOperandQueries::isHalfDstInstr(const MachineInstr &MI) {
  // Without a definition there is no destination operand to look up.
  if (!getNumDefsInTD(MI))
    return false;
  const TargetRegisterClass *RC = ::getRegClass(MI, Base::getISADstOpd(MI, 0));
  return RC && RegInfo::isHalfPrecisionRegisterClass(RC);
}

void KGPUOperandQueries::hasFullAndHalfSrc(const MachineInstr &MI,
                                           bool &HasFull, bool &HasHalf) {
  // Both results are reset first, so callers needn't initialise them. Both stay false if no source
  // qualifies, and both can become true.
  HasFull = HasHalf = false;
  for (unsigned N = 0, E = Base::getNumISASrcOpds(MI); N != E; ++N) {
    ISAOperandLoc Loc = Base::getISASrcOpdLoc(MI, N);
    // First is inclusive and End exclusive. A source can span several machine operands, and each
    // one is checked.
    for (int I = Loc.First; I < Loc.End; ++I) {
      const MachineOperand &MO = MI.getOperand(I);
      if (!MO.isReg() || !MO.getReg())
        continue;
      // ALIAS provides these operands: HW_AL0 is full, HW_AL1 half.
      if (MO.getReg() == HW_AL0_0 || MO.getReg() == HW_AL1_0) {
        (MO.getReg() == HW_AL0_0 ? HasFull : HasHalf) = true;
        // The alias registers are already classified, so the check for temporary registers must
        // not see them.
        continue;
      }
      const TargetRegisterClass *RC = getRegClass(MI, MO.getReg());
      // Constant registers and others that are not temporaries count as neither full nor half. A
      // temporary that isn't full is taken as half.
      if (RegInfo::isTempRegisterClass(RC))
        (RegInfo::isFullPrecisionRegisterClass(RC) ? HasFull : HasHalf) = true;
    }
  }
}

//===----------------------------------------------------------------------===//
// Restrictions of the encoding
//===----------------------------------------------------------------------===//

namespace {

/// The first machine operands of an arithmetic instruction's sources.
struct ALUSources {
  // Stops at the first absent source, so an index into Opds is also the number of the source. The
  // counts include the operand in question, not only the others.
  ALUSources(const MachineInstr &MI, unsigned OpNo) : MI(MI) {
    for (unsigned N = 0; N != 3; ++N) {
      ISAOperandLoc Loc = Base::getISASrcOpdLoc(MI, N);
      if (!Loc.isPresent())
        break;
      const MachineOperand &First = MI.getOperand(Loc.First);
      Opds.push_back(&First);
      NumConstants += KGPUOperandQueries::isConstRegOpd(MI, First);
      NumImmediates += First.isImm();
      // Sources are visited in ascending order, so the last match wins. If they start at operands
      // 1, 2 and 3, OpNo 2 matches the first two and SrcNo ends as 1. An operand before all
      // sources leaves it at 0.
      if (int(OpNo) >= Loc.First)
        SrcNo = N;
    }
  }

  const MachineInstr &MI;
  SmallVector<const MachineOperand *, 3> Opds;
  unsigned NumConstants = 0, NumImmediates = 0;
  unsigned SrcNo = 0; ///< The source that the operand in question belongs to.
};

} // namespace

static bool mayBeConstInALU2(const MachineInstr &MI, unsigned OpNo) {
  InstrKind K(MI);
  // With a single source there is no second one to conflict with, so only relative addressing
  // prevents a constant.
  if (K.has(ALU2::OneSource))
    return !K.has(ALU2::Src0Rel);
  ALUSources Srcs(MI, OpNo);
  bool ImmediatesAreFree =
      getTargetFeatureFlag(KF_SUPPORTS_ALU2_TWO_CONST_SOURCES);
  // Two slots are the limit. Immediates take up a slot as well, unless the chip supports two
  // constant sources: one constant and one immediate then count as 1 instead of 2.
  if (Srcs.NumConstants + (ImmediatesAreFree ? 0 : Srcs.NumImmediates) >= 2)
    return false;
  // The check of the size also protects the access to the other source below, which needs two
  // entries.
  if (K.has(Srcs.SrcNo ? ALU2::Src1Rel : ALU2::Src0Rel) || Srcs.Opds.size() < 2)
    return false;
  const MachineOperand &Own = *Srcs.Opds[Srcs.SrcNo];
  const MachineOperand &Other = *Srcs.Opds[!Srcs.SrcNo];
  // The other source is not a register here. If it is an immediate, it is only compatible with a
  // constant on chips where immediates are free.
  if (!Other.isReg())
    return ImmediatesAreFree || !(Other.isImm() || Other.isFPImm());
  // At most one source may be constant, so the other one must not be. Two sources that read the
  // same register are refused too.
  return !KGPUOperandQueries::isConstRegOpd(MI, Other) &&
         !(Own.isReg() && Own.getReg() == Other.getReg());
}

static bool mayBeConstInALU3(const MachineInstr &MI, unsigned OpNo) {
  InstrKind K(MI);
  if (ALU3InstrInfo::isShiftMaskMergeInstr(MI, /*ShiftsOnly=*/false))
    return false;
  ALUSources Srcs(MI, OpNo);
  unsigned Immediates = getTargetFeatureFlag(KF_SUPPORTS_ALU2_TWO_CONST_SOURCES)
                            ? 0
                            : Srcs.NumImmediates;
  // Source 1 can never be a constant, whatever the others are. The limit is three here, compared
  // to two for ALU2.
  if (Srcs.NumConstants + Immediates >= 3 || Srcs.SrcNo == 1)
    return false;
  // SrcNo can only be 0 or 2 at this point, so testing it for zero selects the right flag.
  return !K.has(Srcs.SrcNo ? ALU3::Src2Rel : ALU3::Src0Rel);
}

bool KGPUOperandQueries::supportsAliases(const MachineFunction &MF) {
  const KGPUWorkarounds &Workarounds = getTargetFeatures().getWorkarounds();
  // With either workaround, aliases are only supported if nothing in the function defines HW_A0. A
  // pass that adds such a definition can therefore change the result for the whole function.
  return KGPUTargetMachine::get(MF).CompileOpts.EnableAliasTP &&
         (!(Workarounds.NoAliasInLockMk5() || Workarounds.NoAliasInLockMk6()) ||
          MF.getRegInfo().def_empty(HW_A0));
}

/// Whether operand \p OpNo of a texture instruction may be a constant register.
/// An ALIAS can provide one for any source, but not in preambles, and not if
/// the instruction reads both full and half registers. Without an ALIAS, that
/// is only possible for source 1, and only if source 0 is a single operand.
static bool mayBeConstInTexture(const MachineInstr &MI, unsigned OpNo) {
  const MachineFunction &MF = *MI.getMF();
  bool HasFull, HasHalf;
  KGPUOperandQueries::hasFullAndHalfSrc(MI, HasFull, HasHalf);
  // With an ALIAS the position of the operand doesn't matter, so this accepts every OpNo. If one
  // of the conditions fails, the stricter rule below still applies.
  if (KGPUOperandQueries::supportsAliases(MF) && !(HasFull && HasHalf) &&
      !KGPUTargetMachine::get(MF).Preambles.isInPreamble(*MI.getParent()))
    return true;
  ISAOperandLoc Src0 = Base::getISASrcOpdLoc(MI, 0),
                Src1 = Base::getISASrcOpdLoc(MI, 1);
  // An absent source 0 fails as well. The operand must lie within source 1, whose End is
  // exclusive.
  return Src0.isPresent() && Src0.size() == 1 && int(OpNo) >= Src1.First &&
         int(OpNo) < Src1.End;
}

/// Whether \p OpNo belongs to the base address of a global access with an
/// index: newer chips can read it from constant registers.
static bool isIndexedBase(const MachineInstr &MI, unsigned OpNo) {
  if (!getTargetFeatureFlag(KF_VEC_CONST_BASE))
    return false;
  // A store has no definitions in front of its address, so the base is operands 0 and 1.
  if (KGPUMemoryQueries::isSTGA(MI))
    return OpNo < 2;
  // The base follows the definitions: with one definition, operands 1 and 2 qualify. For operand 0
  // the unsigned difference wraps around to a huge number, which correctly fails the comparison.
  return KGPUMemoryQueries::isLDGA(MI) && OpNo - MI.getNumExplicitDefs() < 2;
}

bool KGPUOperandQueries::isOpdConstAllowed(const MachineInstr &MI,
                                           unsigned OpNo) {
  // COPY is a generic instruction of LLVM, so it is handled before the class is looked at. Operand
  // 1 is its source.
  if (MI.isCopy())
    return OpNo == 1;
  switch (InstrKind(MI).getClass()) {
  case KIC_FLOW:
    // Of the flow instructions, only BRAC takes a constant, and only as operand 5.
    return MI.getOpcode() == BRAC && OpNo == 5;
  // The answer for moves doesn't depend on OpNo, so callers must pass a source.
  case KIC_MOV:
    // Relative addressing accesses general registers, and MOVS reads the
    // register of one lane.
    return !InstrKind(MI).has(MOV::SrcRel) && !MOVCVTInstrInfo::isMOVSInstr(MI);
  case KIC_ALU2:
    return mayBeConstInALU2(MI, OpNo);
  case KIC_ALU3:
    return mayBeConstInALU3(MI, OpNo);
  case KIC_TEX:
    return mayBeConstInTexture(MI, OpNo);
  case KIC_LDST:
    return isIndexedBase(MI, OpNo);
  default:
    return false;
  }
}

static SrcModifierRule getALU2ModifierRule(InstrKind K) {
  constexpr unsigned Any = Mod::AbsoluteThenNegate;
  switch (K.getISAOpcode()) {
  case ALU2_AND:
  case ALU2_OR:
  case ALU2_NOT:
  case ALU2_XOR:
    // Bitwise operations have no sign: their negate bit inverts all bits of the source, and an
    // absolute value is not available.
    return {SrcModifierRule::Complement, Mod::Negate};
  case ALU2_FMULMUL2:
  case ALU2_FADDMUL2:
  case ALU2_FMULDIV2:
  case ALU2_FADDDIV2:
    return {SrcModifierRule::Sign, Any};
  default:
    // Depends on the numeric order of the ISA opcodes: all those up to ALU2_FTRUNC that have no
    // case above get the sign rule. Later ones have no source modifiers.
    if (K.getISAOpcode() <= ALU2_FTRUNC)
      return {SrcModifierRule::Sign, Any};
    return {};
  }
}

static SrcModifierRule getALU3ModifierRule(InstrKind K, unsigned Src) {
  switch (K.getISAOpcode()) {
  case ALU3_FMAD16:
  case ALU3_FMAD32:
    // Applies to all three sources, but unlike in ALU2, only a negation is possible and no
    // absolute value.
    return {SrcModifierRule::Sign, Mod::Negate};
  case ALU3_HISELECT:
  case ALU3_ISELECT:
    // The negation is of the selected integer values, hence a different kind than the sign rule
    // for floats.
    if (Src != 1) // source 1 is the condition
      return {SrcModifierRule::Negation, Mod::Negate};
    return {};
  case ALU3_ANDG:
    return {SrcModifierRule::Complement, Mod::Negate};
  case ALU3_SHRM:
  case ALU3_SHLM:
  case ALU3_SHRG:
  case ALU3_SHLG:
    if (Src) // source 0 is the shift amount
      return {SrcModifierRule::Complement, Mod::Negate};
    return {};
  default:
    return {};
  }
}

SrcModifierRule KGPUOperandQueries::getSrcModifierRule(InstrKind K,
                                                       unsigned Src) {
  // Only ALU2, ALU3 and EFU instructions can have a rule. The others, moves included, get the
  // empty one. Src only makes a difference for ALU3.
  switch (K.getClass()) {
  case KIC_ALU2:
    return getALU2ModifierRule(K);
  case KIC_ALU3:
    return getALU3ModifierRule(K, Src);
  case KIC_EFU:
    return {SrcModifierRule::Sign, Mod::AbsoluteThenNegate};
  default:
    return {};
  }
}

static bool mayConvertALU2Result(const MachineInstr &MI) {
  // Compares and minimum or maximum are decided before the switch. The former depend on the chip,
  // the latter on a compile option.
  if (ALU2InstrInfo::isCompareInstruction(MI))
    return getTargetFeatureFlag(KF_SUPPORTS_DST_CONVERT);
  if (ALU2InstrInfo::isMinMaxInstruction(MI))
    return KGPUTargetMachine::get(*MI.getMF()).CompileOpts.DstConvertFlag;
  switch (InstrKind(MI).getISAOpcode()) {
  case ALU2_FADD:
  case ALU2_FMUL:
  case ALU2_IABSNEG:
  case ALU2_AND:
  case ALU2_OR:
  case ALU2_NOT:
  case ALU2_XOR:
  case ALU2_FMULMUL2:
  case ALU2_FADDMUL2:
  case ALU2_FMULDIV2:
  case ALU2_FADDDIV2:
  case ALU2_GETGPRBASE:
  case ALU2_ISHL:
  case ALU2_ISHR:
  case ALU2_ASHR:
    return true;
  case ALU2_BARY:
    // FLATi has the same ISA opcode as the other interpolations, so only its LLVM opcode tells it
    // apart.
    return MI.getOpcode() != FLATi;
  default:
    return false;
  }
}

bool KGPUOperandQueries::isDstConvertAllowed(const MachineInstr &MI) {
  InstrKind K(MI);
  switch (K.getClass()) {
  case KIC_EFU:
    // EFU instructions can convert their result, except for these three.
    return !K.is(HRSQHr, HLOG2Hr, HEXP2Hr);
  case KIC_ALU2:
    return mayConvertALU2Result(MI);
  case KIC_ALU3:
    // Has to be tested before the general condition below, so that the chip feature alone decides
    // for this opcode.
    if (K.getISAOpcode() == ALU3_MAD32F16)
      return getTargetFeatureFlag(KF_MIXED_PRECISION_MAD32);
    // The range includes both ends and follows the numeric order of the ISA opcodes, so an opcode
    // inserted between them is accepted automatically.
    return K.getISAOpcode() == ALU3_FMAD16 || K.getISAOpcode() == ALU3_FMAD32 ||
           (K.getISAOpcode() >= ALU3_FMAD16MUL2 &&
            K.getISAOpcode() <= ALU3_ANDG);
  default:
    return false;
  }
}

bool KGPUOperandQueries::isScalarALUInstr(const MachineInstr &MI,
                                          bool AnyOperands) {
  InstrKind K(MI);
  if (K.getClass() != KIC_MOV && K.getClass() != KIC_ALU2 &&
      K.getClass() != KIC_ALU3)
    return false;
  // In this mode only the opcode counts, and the result is true even if MI reads general registers
  // now. Moves to the address registers depend on the encoding of the chip, and only IMOVpc is
  // ruled out entirely.
  if (AnyOperands) {
    if (K.is(IMOVA1i, IMOVA1r, IMOVAr, IMOVArii))
      return getTargetFeatureFlag(KF_HAS_MK5_ENCODING);
    return !K.is(IMOVpc);
  }
  if (!getTargetFeatureFlag(KF_SUPPORTS_SCALAR_ALU) ||
      K.is(GETCYCLE32, GETCYCLE64, MOVMSK))
    return false;
  // Destinations are checked along with the sources, and the modifier word passes as an immediate.
  // One general register is enough to fail.
  return all_of(MI.explicit_operands(), [&](const MachineOperand &MO) {
    // Other kinds of operands, such as symbols or blocks, are refused.
    if (!MO.isReg())
      return MO.isImm() || MO.isFPImm();
    if (!MO.getReg())
      return false;
    const TargetRegisterClass *RC = getRegClass(MI, MO.getReg());
    // Constant and uniform registers qualify by their class. A predicate register does not show
    // whether it is uniform, so the modifier word of MI has to say so.
    return RegInfo::isConstRegisterClass(RC) ||
           RegInfo::isUGPRRegisterClass(RC) ||
           (RegInfo::isPredRegisterClass(RC) &&
            Mod::UniformPredicate.get(Base::getModifierVal(MI)));
  });
}
