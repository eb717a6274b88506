//===- ALUEncoder.cpp - Encode moves and arithmetic -----------------------===//
//
// Encodes arithmetic with up to three sources, special functions (EFU) such as
// sqrt, and moves and conversions. Each of these instruction classes has a
// separate layout for its sources.
//
// Also counts the issue slots of the ALU and the EFU, for the metadata of the
// program.
//
//===----------------------------------------------------------------------===//

#include "Chip/TargetFeatures.h"
#include "CodeGen/Encode/Instr/InstrEncoder.h"
#include "CodeGen/Target/Instr/ALUImmediates.h"
#include "CodeGen/Target/Instr/InstrPredicates.h"
#include "CodeGen/Target/KGPUTargetMachine.h"
#include "llvm/Support/MathExtras.h"

using namespace llvm;

static SourceType getSourceType(const MachOpdSet &Src) {
  switch (Src.Kind) {
  case MachOpdSet::Reg:
    return !Src.isRegRelAddr() && KGPURegisterInfo::isConstReg(Src.getReg(0))
               ? SourceType::Constant
               : SourceType::Register;
  case MachOpdSet::Imm:
  case MachOpdSet::FPImm:
  case MachOpdSet::Global:
    return SourceType::Immediate;
  default:
    return SourceType::Register;
  }
}

/// Whether the operand has a width, unlike immediates.
static bool hasPrecision(const MachOpdSet &Opd) {
  return Opd.isReg() || Opd.Kind == MachOpdSet::LocalMemory;
}

/// Whether \p Opd is 32 bits wide; immediates count as half.
static bool isFull(const MachineInstr &MI, const MachOpdSet &Opd) {
  if (Opd.Kind == MachOpdSet::LocalMemory)
    return Mod::ImmFull.get(KGPUInstrInfo::getModifierVal(MI));
  return Opd.isReg() && !KGPURegisterInfo::isHalfReg(Opd.getReg(0));
}

/// Whether the instruction computes in full precision.
static bool computesFull(const MachineInstr &MI, ArrayRef<MachOpdSet> Sources) {
  if (ALU2InstrInfo::is16BitOperation(MI.getOpcode()))
    return false;
  const auto *First = llvm::find_if(Sources, hasPrecision);
  return First != Sources.end() && isFull(MI, *First);
}

static bool isUniformDestination(const MachOpdSet &Dst) {
  return Dst.isReg() && KGPURegisterInfo::isUniformReg(Dst.getReg(0));
}

static bool isPredicate(const MachOpdSet &Opd) {
  return Opd.isReg() && KGPU::PredRCRegClass.contains(Opd.getReg(0));
}

void KGPUInstrEncoder::countALUSlots(unsigned Slots, bool Full, bool IsMove) {
  (Full ? Facts.ALUSlots.FullALUSlots : Facts.ALUSlots.HalfALUSlots) += Slots;
  if (InMainBody) {
    Facts.Main.ALUSlots += Slots;
    if (!Full)
      Facts.Main.HalfALUSlots += Slots;
  }
  if (IsMove)
    return;
  (Full ? Facts.Stats.FullALUSlots : Facts.Stats.HalfALUSlots) += Slots;
  (Slots > 1 ? Facts.Stats.RepeatedALUInstrs
             : Facts.Stats.UnrepeatedALUInstrs) += 1;
}

//===----------------------------------------------------------------------===//
// Two sources
//===----------------------------------------------------------------------===//

using OpcodeSet = uint64_t;
static constexpr OpcodeSet opcodes(unsigned First, unsigned Last) {
  return (~OpcodeSet(0) >> (63 - (Last - First))) << First;
}

/// Whether an ALU2 operation can convert its result to the other precision.
static bool canConvertALU2(unsigned ISAOpcode) {
  constexpr OpcodeSet Old =
      opcodes(ALU2_FADD, ALU2_FADD) | opcodes(ALU2_FMUL, ALU2_FMUL) |
      opcodes(ALU2_UADD, ALU2_ISUB) | opcodes(ALU2_UMIN, ALU2_IABSNEG) |
      opcodes(ALU2_AND, ALU2_XOR) | opcodes(ALU2_GETGPRBASE, ALU2_UMULL) |
      opcodes(ALU2_ISHL, ALU2_BARY);
  constexpr OpcodeSet Added =
      opcodes(ALU2_FMIN, ALU2_FMAX) | opcodes(ALU2_FCMP, ALU2_FCMP) |
      opcodes(ALU2_FCMPV, ALU2_FCMPV) | opcodes(ALU2_UCMP, ALU2_ICMP) |
      opcodes(ALU2_UCMPV, ALU2_FADDDIV2);
  const OpcodeSet Set =
      getTargetFeatureFlag(KF_HAS_MK5_ISA) ? Old | Added : Old;
  return Set >> ISAOpcode & 1;
}

/// Floating-point constants are encoded without their sign, so the source
/// modifier must have it.
static void checkSign(const MachOpdSet &Src, unsigned Modifier) {
  KCLC_ASSERT((Src.Kind != MachOpdSet::FPImm ||
               !Src.getFPImm(0)->isNegative() || (Modifier & Mod::Negate)) &&
              "the sign of a constant is lost");
}

static void checkALU2Sources(SourceType Src0, SourceType Src1) {
  using S = SourceType;
  if (Src0 == S::Constant && Src1 == S::Constant)
    fatal_error(
        "Only one source operand of ALU2 can be located in constant memory");
  if (!getTargetFeatureFlag(KF_SUPPORTS_ALU2_TWO_CONST_SOURCES) &&
      ((Src0 == S::Immediate && Src1 == S::Constant) ||
       (Src0 == S::Constant && Src1 == S::Immediate)))
    fatal_error("Only one source operand of ALU2 can be in constant memory or "
                "immediate value");
}

static unsigned getCondition(const MachineInstr &MI) {
  const InstrKind Kind(MI);
  if (Kind.has(KGPU::ALU2::Compare))
    return MI.getOperand(MI.getNumExplicitOperands() - 2).getImm() & 7;
  if (Kind.is(KGPU::FLATi))
    return 4;
  return Kind.is(KGPU::ISHB) ? MI.getOperand(3).getImm() & 7 : 0;
}

/// Encodes the fields that only reads of interpolated inputs have.
void KGPUInstrEncoder::encodeInputRead(const MachineInstr &MI, uint64_t &Word) {
  using F = CInstrIsaALU2;
  const unsigned Repeat = getRepeat(MI);
  F::SrcRpt[0].set(Word, Repeat != 0);
  F::SrcRpt[1].set(Word, 0);
  Facts.UsesLocalMem = true;
  Facts.BaryCount += 1;
  Facts.Main.BarySlots += InPreamble ? 0 : Repeat + 1;
  if (!Mod::EndOfBaryInput.get(KGPUInstrInfo::getModifierVal(MI)))
    return;
  KCLC_ASSERT(!HasBaryEI);
  HasBaryEI = true;
  F::EndInput.set(Word, 1);
}

uint64_t KGPUInstrEncoder::encodeALU2(const MachineInstr &MI) {
  using F = CInstrIsaALU2;
  constexpr unsigned BaryISAOpcode = 57;
  const InstrKind Kind(MI);
  const unsigned Opcode = Kind.getISAOpcode();
  const uint64_t Modifiers = KGPUInstrInfo::getModifierVal(MI);
  const unsigned Repeat = getRepeat(MI);
  const MachOpdSet Sources[] = {KGPUInstrInfo::getISASrcOpd(MI, 0),
                                KGPUInstrInfo::getISASrcOpd(MI, 1)};
  const MachOpdSet Dst = KGPUInstrInfo::getISADstOpd(MI, 0);
  const bool DstFull = isFull(MI, Dst);

  bool Full = computesFull(MI, Sources);
  if (Kind.has(KGPU::ALU2::OneSource) && !Sources[0].isReg())
    Full = true;
  if (Kind.is(KGPU::FLATi))
    Full = DstFull;

  uint64_t Word = 0;
  F::Class.set(Word, KIC_ALU2);
  encodeCommonFlags(MI, Word);
  F::OpCode.set(Word, Opcode);
  F::Full.set(Word, Full);
  F::Repeat.set(Word, Repeat);
  F::Sat.set(Word, Mod::Sat.get(Modifiers));
  F::Dst.set(Word, encodeDestination(MI, Dst, Repeat));
  for (unsigned I : {0, 1}) {
    const bool Advances = Mod::SrcRpt[I].get(Modifiers);
    const unsigned Further = Kind.is(KGPU::BARYi) && I == 1 ? 1
                             : Advances                     ? Repeat
                                                            : 0;
    F::Src[I].set(Word, encodeSource(MI, Sources[I], Further));
    F::SrcType[I].set(Word, unsigned(getSourceType(Sources[I])));
    F::SrcMod[I].set(Word, Mod::SrcMod[I].get(Modifiers));
    F::SrcRpt[I].set(Word, Advances);
    checkSign(Sources[I], F::SrcMod[I].get(Word));
  }
  if (!TM.CompileOpts.EnableUPPFEncoding || !isUniformDestination(Dst))
    checkALU2Sources(getSourceType(Sources[0]), getSourceType(Sources[1]));

  F::DstConvert.set(Word, Full != DstFull && canConvertALU2(Opcode) &&
                              !isPredicate(Dst));
  F::Cond.set(Word, getCondition(MI));
  F::EndInput.set(Word, Mod::Shr.get(Modifiers));
  if (Opcode == BaryISAOpcode)
    encodeInputRead(MI, Word);
  else
    F::Unlock.set(Word, Mod::Unlock.get(Modifiers));
  countALUSlots(Repeat + 1, Full && DstFull, /*IsMove=*/false);
  return Word;
}

//===----------------------------------------------------------------------===//
// Three sources
//===----------------------------------------------------------------------===//

/// Whether an ALU3 operation can convert its result to the other precision.
/// Integer multiply-adds have their own rules.
static bool canConvertALU3(unsigned ISAOpcode) {
  constexpr OpcodeSet Old =
      opcodes(ALU3_FMAD16, ALU3_FMAD32) | opcodes(ALU3_SHRM, ALU3_ANDG);
  constexpr OpcodeSet Scaled = opcodes(ALU3_FMAD16MUL2, ALU3_FMAD32DIV2);
  const OpcodeSet Set =
      getTargetFeatureFlag(KF_SUPPORTS_ADD_MUL2_DIV2) ? Old | Scaled : Old;
  return Set >> ISAOpcode & 1;
}

static bool convertsALU3Result(const MachineInstr &MI, unsigned ISAOpcode,
                               bool Full, bool DstFull) {
  // Without the bit, these write half registers.
  if (ISAOpcode == ALU3_UMAD16 || ISAOpcode == ALU3_IMAD16)
    return DstFull;
  if (ISAOpcode == ALU3_UMADSH16 || ISAOpcode == ALU3_IMADSH16)
    return false;
  if (InstrKind(MI).has(KGPU::ALU3::Mmad))
    return !DstFull;
  if (Full == DstFull)
    return KGPUInstrInfo::isDp4accInstr(MI);
  return canConvertALU3(ISAOpcode);
}

/// Whether source 0 or 2 needs the bit for the constant file. Short immediates
/// have a marker instead.
static bool isConstantSource(const MachOpdSet &Src, bool SmallImmediates) {
  const SourceType Type = getSourceType(Src);
  return Type == SourceType::Constant ||
         (Type == SourceType::Immediate && !SmallImmediates);
}

static void checkALU3Sources(ArrayRef<MachOpdSet> Sources, bool Src0Const,
                             bool Src2Const) {
  if (getSourceType(Sources[1]) != SourceType::Register)
    fatal_error(
        "source1 operand of ALU3 can not be located in constant memory");
  if (Src0Const && Src2Const &&
      (Sources[0].isRegRelAddr() || Sources[2].isRegRelAddr()))
    fatal_error("ALU3 with 2 const operands can not be relative addressing");
}

/// Returns the bit that saturates the result of most operations.
static bool getALU3Saturation(const MachineInstr &MI, unsigned Opcode,
                              bool Full) {
  // In shift and mask operations, this bit is the precision.
  if (Opcode >= ALU3_SHRM && Opcode <= ALU3_ANDG)
    return Full;
  if (Opcode == ALU3_DPACC &&
      getTargetFeatures().getWorkarounds().Alu3Opcode29Sat())
    return true;
  if (InstrKind(MI).is(KGPU::FWMM, KGPU::HFWMM))
    return MI.getOperand(5).getImm() != 0;
  return Mod::Sat.get(KGPUInstrInfo::getModifierVal(MI));
}

uint64_t KGPUInstrEncoder::encodeALU3(const MachineInstr &MI) {
  using F = CInstrIsaALU3;
  const InstrKind Kind(MI);
  const unsigned Opcode = Kind.getISAOpcode();
  KCLC_ASSERT(Opcode < 31 && "Invalid ALU3 opcode");
  const bool IsMmad = Kind.has(KGPU::ALU3::Mmad);
  const uint64_t Modifiers = KGPUInstrInfo::getModifierVal(MI);
  const unsigned Repeat = getRepeat(MI);
  const MachOpdSet Sources[] = {KGPUInstrInfo::getISASrcOpd(MI, 0),
                                KGPUInstrInfo::getISASrcOpd(MI, 1),
                                KGPUInstrInfo::getISASrcOpd(MI, 2)};
  const MachOpdSet Dst = KGPUInstrInfo::getISADstOpd(MI, 0);
  const bool DstFull = isFull(MI, Dst);
  const bool Full = computesFull(MI, Sources);
  const bool Small = KGPU::hasNarrowImmediates(MI);
  const bool Src0Const = isConstantSource(Sources[0], Small);
  const bool Src2Const = isConstantSource(Sources[2], Small);
  checkALU3Sources(Sources, Src0Const, Src2Const);

  uint64_t Word = 0;
  F::Class.set(Word, KIC_ALU3);
  encodeCommonFlags(MI, Word);
  F::OpCode.set(Word, Opcode & F::OpCode.max());
  F::OpCodeHigh.set(Word, Opcode > F::OpCode.max());
  F::Unlock.set(Word, Mod::Unlock.get(Modifiers));
  F::Dst.set(Word, encodeDestination(MI, Dst, Repeat));
  for (unsigned I : {0, 1, 2}) {
    const bool Advances = Mod::SrcRpt[I].get(Modifiers);
    const uint64_t Value = encodeSource(MI, Sources[I], Advances ? Repeat : 0);
    // Source 1 has no bit for the last use.
    F::Src[I].set(Word,
                  I == 1 ? Value & ~uint64_t(SourceValue::LastUse) : Value);
    F::SrcRpt[I].set(Word, Advances);
    F::SrcNeg[I].set(Word, Mod::SrcMod[I].get(Modifiers) & Mod::Negate);
    checkSign(Sources[I], F::SrcNeg[I].get(Word));
  }
  F::Src0Const.set(Word, Src0Const);
  F::Src2Const.set(Word, Src2Const);
  if (Kind.is(KGPU::FWMM, KGPU::HFWMM))
    F::SrcNeg[2].set(Word, Kind.is(KGPU::FWMM));

  unsigned StoredRepeat = Repeat;
  if (IsMmad) {
    KCLC_ASSERT(Repeat == 0 && "cannot have rpt on mad.m32");
    StoredRepeat = Kind.get(KGPU::ALU3::MmadRepeat);
  }
  F::Repeat.set(Word, StoredRepeat);
  F::DstConvert.set(Word, convertsALU3Result(MI, Opcode, Full, DstFull));

  F::Sat.set(Word, getALU3Saturation(MI, Opcode, Full));
  countALUSlots(StoredRepeat + 1, Full && DstFull, /*IsMove=*/false);
  return Word;
}

//===----------------------------------------------------------------------===//
// Special functions
//===----------------------------------------------------------------------===//

uint64_t KGPUInstrEncoder::encodeEFU(const MachineInstr &MI) {
  using F = CInstrIsaEFU;
  const uint64_t Modifiers = KGPUInstrInfo::getModifierVal(MI);
  const unsigned Repeat = getRepeat(MI);
  const MachOpdSet Sources[] = {KGPUInstrInfo::getISASrcOpd(MI, 0),
                                KGPUInstrInfo::getISASrcOpd(MI, 1)};
  const MachOpdSet Dst = KGPUInstrInfo::getISADstOpd(MI, 0);
  const SourceType Type0 = getSourceType(Sources[0]);
  const SourceType Type1 = getSourceType(Sources[1]);
  if (Type0 == SourceType::Immediate)
    fatal_error("The source0 operand of EFU can not be immediate");
  if (Type0 == SourceType::Constant &&
      !(TM.CompileOpts.EnableUPPFEncoding && isUniformDestination(Dst)))
    fatal_error("The source0 operand of EFU can not be const");
  if (Type1 == SourceType::Constant)
    fatal_error("The source1 operand of EFU can not be const");
  if (Type1 == SourceType::Immediate)
    fatal_error("The source1 operand of EFU can not be immediate");
  if (Mod::Sat.get(Modifiers))
    fatal_error("The dst modifier is NOT allowed in EFU");

  const bool Full = isFull(MI, Sources[0]);
  uint64_t Word = 0;
  F::Class.set(Word, KIC_EFU);
  encodeCommonFlags(MI, Word);
  F::OpCode.set(Word, InstrKind(MI).getISAOpcode());
  F::Full.set(Word, Full);
  F::Repeat.set(Word, Repeat);
  F::Dst.set(Word, encodeDestination(MI, Dst, Repeat));
  F::DstConvert.set(Word, Full != isFull(MI, Dst));
  F::Src0Const.set(Word, Type0 == SourceType::Constant);
  for (unsigned I : {0, 1}) {
    const bool Advances = Mod::SrcRpt[I].get(Modifiers);
    F::Src[I].set(Word, encodeSource(MI, Sources[I], Advances ? Repeat : 0));
    F::SrcMod[I].set(Word, Mod::SrcMod[I].get(Modifiers));
    F::SrcRpt[I].set(Word, Advances);
  }
  Facts.Stats.EFUSlots += Repeat + 1;
  Facts.Main.EFUSlots += InMainBody ? Repeat + 1 : 0;
  return Word;
}

//===----------------------------------------------------------------------===//
// Moves
//===----------------------------------------------------------------------===//

/// Only the first destination is in its usual field. The bytes of the source
/// field contain all other registers.
void KGPUInstrEncoder::encodeMoveOfSeveral(const MachineInstr &MI,
                                           uint64_t &Word) {
  using F = CInstrIsaMOV;
  enum { Swizzle, Gather, Scatter };
  SmallVector<unsigned, 4> Registers;
  auto Add = [&](const MachOpdSet &Set) {
    for (unsigned I = 0; I < Set.getNumElems(); ++I)
      countRegister(Set.getReg(I), 0);
    Registers.push_back(getNumber(Set.getReg(0)));
  };
  const unsigned NumSources = KGPUInstrInfo::getNumISASrcOpds(MI);
  const unsigned NumDestinations = KGPUInstrInfo::getNumISADstOpds(MI);
  for (unsigned I = 0; I < NumSources; ++I)
    Add(KGPUInstrInfo::getISASrcOpd(MI, I));
  for (unsigned I = 1; I < NumDestinations; ++I)
    Add(KGPUInstrInfo::getISADstOpd(MI, I));
  KCLC_ASSERT(Registers.size() <= 4 && "too many registers in one move");
  F::Src.set(Word, 0);
  for (unsigned I = 0; I < Registers.size(); ++I)
    F::Register[I].set(Word, Registers[I]);
  F::Form.set(Word, NumDestinations == 1 ? Gather
                    : NumSources == 1    ? Scatter
                                         : Swizzle);
}

/// Encodes a move of the wave size, which isn't known yet: setMetaData replaces
/// the immediate.
uint64_t KGPUInstrEncoder::encodeWaveSize(const MachineInstr &MI) {
  MachineFunction &MF = *const_cast<MachineFunction *>(MI.getMF());
  MachineInstr *Move = MF.CreateMachineInstr(
      TM.getInstrInfo()->get(KGPU::IMOVri), MI.getDebugLoc());
  MachineInstrBuilder(MF, Move)
      .add(MI.getOperand(0))
      .addImm(KGPU::getNumFibersInWave(KGPU::Wavesize_Single))
      .addImm(KGPUInstrInfo::getModifierVal(MI));
  Facts.WaveSizeMoves.push_back(Code.getPC());
  const uint64_t Word = encodeMove(*Move);
  MF.deleteMachineInstr(Move);
  return Word;
}

void KGPUInstrEncoder::encodeMoveSource(const MachineInstr &MI,
                                        uint64_t &Word) {
  using F = CInstrIsaMOV;
  const InstrKind Kind(MI);
  if (Kind.getISAOpcode() == MOV_SWZ) {
    encodeMoveOfSeveral(MI, Word);
  } else if (Kind.is(KGPU::GETCYCLE32, KGPU::GETCYCLE64)) {
    F::Src.set(Word, RegisterNumber::CycleCounter);
  } else if (Kind.is(KGPU::MOVMSK)) {
    constexpr unsigned U32 = 3;
    F::SrcType.set(Word, U32);
    F::DstType.set(Word, U32);
    F::Repeat.set(Word, KGPUInstrInfo::getISADstOpd(MI, 0).getNumElems() - 1);
  } else {
    F::Src.set(Word, encodeSource(MI, KGPUInstrInfo::getISASrcOpd(MI, 0),
                                  F::Src0Rpt.get(Word) ? getRepeat(MI) : 0));
  }
}

/// Encodes the range check of moves to the address register, and the lane
/// control of moves between lanes.
static void encodeMoveControl(const MachineInstr &MI, uint64_t &Word) {
  using F = CInstrIsaMOV;
  const InstrKind Kind(MI);
  if (Kind.is(KGPU::IMOVArii) && getTargetFeatureFlag(KF_ADDRESS_RANGE_CHECK)) {
    F::LowBound.set(Word, MI.getOperand(2).getImm());
    F::HighBound.set(Word, MI.getOperand(3).getImm());
    F::DstRel.set(Word, 1);
  }
  if (MOVCVTInstrInfo::isSubgourpBroadcastInstr(Kind)) {
    F::ShiftAmount.set(Word, 0);
    F::ShiftKind.set(Word, 3);
  } else if (MOVCVTInstrInfo::isMOVSInstr(Kind)) {
    F::ShiftAmount.set(Word, MI.getOperand(2).getImm() & F::ShiftAmount.max());
    F::ShiftKind.set(Word, 2);
  }
}

void KGPUInstrEncoder::encodeMoveDestination(const MachineInstr &MI,
                                             uint64_t &Word) {
  using F = CInstrIsaMOV;
  const MachOpdSet Dst = KGPUInstrInfo::getISADstOpd(MI, 0);
  F::DstRel.set(Word, Dst.isReg() && Dst.isRegRelAddr());
  const uint64_t Number = encodeDestination(MI, Dst, getRepeat(MI));
  KCLC_ASSERT((!F::DstRel.get(Word) || Number < 128 ||
               getTargetFeatureFlag(KF_WIDE_RELATIVE_OFFSET)) &&
              "Out of range for destination relative addressing");
  F::Dst.set(Word, Number);
  if (Number != RegisterNumber::A0)
    return;
  constexpr unsigned S16 = 4;
  if (MOVCVTInstrInfo::getSrcDataType(MI) != S16)
    fatal_error("The data type of src0 must be signed half integer s16 for "
                "MOVA");
  Facts.HasMova = true;
}

uint64_t KGPUInstrEncoder::encodeMove(const MachineInstr &MI) {
  using F = CInstrIsaMOV;
  const InstrKind Kind(MI);
  if (Kind.is(KGPU::PSEUDO_SUBGROUP_WAVESIZE))
    return encodeWaveSize(MI);
  const unsigned Opcode = Kind.getISAOpcode();
  KCLC_ASSERT(
      (Opcode == MOV_SWZ || Opcode == MOV_MOVMSK ||
       !Kind.has(KGPU::MOV::Multi)) &&
      !Kind.is(KGPU::PREDMULTIMOVE, KGPU::ZEROINIT_HIREG, KGPU::WRITE_REG) &&
      "pseudo instruction was not replaced before encoding");

  const uint64_t Modifiers = KGPUInstrInfo::getModifierVal(MI);
  const unsigned Repeat = getRepeat(MI);
  const MachOpdSet Src = KGPUInstrInfo::getISASrcOpd(MI, 0);
  const MachOpdSet Dst = KGPUInstrInfo::getISADstOpd(MI, 0);
  if (MI.readsRegister(KGPU::HW_A0) || MI.modifiesRegister(KGPU::HW_A0))
    Facts.UsesA0 = true;

  uint64_t Word = 0;
  F::Class.set(Word, KIC_MOV);
  encodeCommonFlags(MI, Word);
  F::OpCode.set(Word, Opcode & F::OpCode.max());
  F::Unlock.set(Word, Mod::Unlock.get(Modifiers));
  F::Repeat.set(Word, Repeat);
  F::Sat.set(Word, Mod::Sat.get(Modifiers));
  F::Src0Rpt.set(Word, Mod::SrcRpt[0].get(Modifiers));
  F::Round.set(Word, Mod::Rounding.get(Modifiers));
  F::SrcClass.set(Word, unsigned(getSourceType(Src)));
  encodeMoveDestination(MI, Word);
  F::SrcType.set(Word, KGPU::InstrInfo::readsConstantInDstPrecision(MI, Program)
                           ? MOVCVTInstrInfo::getDstDataType(MI)
                           : MOVCVTInstrInfo::getSrcDataType(MI));
  F::DstType.set(Word, MOVCVTInstrInfo::getDstDataType(MI));
  encodeMoveSource(MI, Word);
  encodeMoveControl(MI, Word);
  // An early preamble has separate address registers.
  if (InPreamble && TM.hasEarlyPreamble() &&
      getTargetFeatureFlag(KF_HAS_MK5_ENCODING) &&
      (MOVCVTInstrInfo::isMOVA0Instr(MI) || MOVCVTInstrInfo::isMOVA1Instr(MI)))
    F::Src0Rpt.set(Word, 1);
  const bool SrcFull = !hasPrecision(Src) || isFull(MI, Src);
  countALUSlots(Repeat + 1, SrcFull && isFull(MI, Dst), /*IsMove=*/true);
  return Word;
}
