//===- TEXInstrInfo.cpp - Texture, gradient and image instructions --------===//

#include "CodeGen/Target/Instr/Classes/TEXInstrInfo.h"
#include "Chip/TargetFeatures.h"
#include "CodeGen/Target/Instr/OperandQueries.h"
#include "CodeGen/Target/Registers/KGPURegisterInfo.h"
#include "llvm/CodeGen/MachineInstrBuilder.h"

using namespace llvm;
using namespace llvm::KGPU;

using Base = KGPUInstrInfoBase;

bool TEXInstrInfo::isLodEnableTexture(InstrKind K, bool &PerPixel) {
  // PerPixel keeps its value on this path, so the caller must initialize it. One flag can collect
  // the answer over many instructions.
  if (!isDSPPGradient(K))
    return K.isIn(Family::GradientOrLod) || K.is(ITEX, ITEXMUL);
  PerPixel = true;
  return true;
}

//===----------------------------------------------------------------------===//
// Operands
//===----------------------------------------------------------------------===//

const MachineOperand &TEXInstrInfo::fromTail(const MachineInstr &MI,
                                             unsigned N) {
  InstrKind K(MI);
  // Predicate and A1 value sit between the modifier word and the other tail operands, so each one
  // present moves the result forward by one. Of 12 operands, the mode (N = 2) is operand 10
  // without them and operand 8 with both. N starts at 2, as the modifier word lies behind the
  // skipped operands.
  return MI.getOperand(MI.getNumExplicitOperands() - N - isPredicated(K) -
                       K.has(TEX::A1));
}

/// Whether \p K is an image-processing instruction without the source of four
/// scales that others have between coordinates and identifiers.
static bool lacksScales(InstrKind K) {
  // Several instructions share the ISA opcode TEX_IMG, so the two with scales are told apart by
  // their full opcodes.
  return K.getISAOpcode() == TEX_IMG && !K.is(IMGconv, IMGmm);
}

/// Returns the index of the machine operand with the texture's identifier, or 0
/// if there is none. Those of the sampler and of the weights follow it.
static unsigned getTextureIDIndex(InstrKind K) {
  // The pseudo instructions have a fixed place for the identifier, which isn't looked up as an ISA
  // source.
  if (K.is(ITEX, ITEXMUL))
    return 8;
  // This must precede the switch: ISA opcodes repeat between classes, so another class could match
  // a case by accident.
  if (K.getClass() != KIC_TEX)
    return 0;
  switch (K.getISAOpcode()) {
  case TEX_DSX:
  case TEX_DSY:
  case TEX_DSXPP:
  case TEX_DSYPP:
  case TEX_RGETPOS:
  case TEX_RGETINFO:
  case TEX_SHUFFLE:
    return 0;
  }
  if (K.is(GETBUFi))
    return 1;
  // Sources count from 0 and can span several machine operands; First is the index where the
  // source begins. Without scales, the identifiers move from source 2 to source 1.
  return Base::getISASrcOpdLoc(K.getOpcode(), lacksScales(K) ? 1 : 2).First;
}

static bool hasSampler(InstrKind K) {
  switch (K.getISAOpcode()) {
  case TEX_GETSIZE:
  case TEX_GETBUF:
  case TEX_GETPOS:
  case TEX_GETINFO:
    return false;
  default:
    return !K.is(RBI);
  }
}

const MachineOperand *TEXInstrInfo::getTextureID(const MachineInstr &MI) {
  unsigned Index = getTextureIDIndex(MI);
  // Index 0 can mean "none" because no identifier is ever operand 0; the lowest index in use is 1,
  // for GETBUFi.
  return Index ? &MI.getOperand(Index) : nullptr;
}

const MachineOperand *TEXInstrInfo::getSamplerID(const MachineInstr &MI) {
  unsigned Index = getTextureIDIndex(MI);
  return Index && hasSampler(MI) ? &MI.getOperand(Index + 1) : nullptr;
}

const MachineOperand *TEXInstrInfo::getWeightID(const MachineInstr &MI) {
  InstrKind K(MI);
  // RBI and IMGpcmn are excluded by opcode, since the range of ISA opcodes doesn't tell them apart
  // from those with weights.
  if (!isISA(K, TEX_RBI, TEX_IMG) || K.is(RBI, IMGpcmn))
    return nullptr;
  // Texture, sampler and weights are adjacent: with the texture at operand 5, the weights are
  // operand 7.
  return &MI.getOperand(getTextureIDIndex(K) + 2);
}

const MachineOperand *TEXInstrInfo::getPixelID(const MachineInstr &MI) {
  InstrKind K(MI);
  if (!K.is(CONVi, CONVr) && !isISA(K, TEX_SAMGQ, TEX_SAMGQ) &&
      !isISA(K, TEX_SAMGP, TEX_SAMGP))
    return nullptr;
  // The pixel precedes the sampler attributes, which are at 2 from the end. Bindless instructions
  // add mode, sampler base and texture base behind both, which makes it 6 instead of 3.
  // getPixelOperand uses the same distances.
  return &fromTail(MI, K.has(TEX::Bindless) ? 6 : 3);
}

uint64_t TEXInstrInfo::getSamplerAttrs(const MachineInstr &MI) {
  if (!hasSamplerAttrs(MI))
    return 0;
  const MachineOperand &MO =
      fromTail(MI, InstrKind(MI).has(TEX::Bindless) ? 5 : 2);
  // Attributes that aren't an immediate also give 0, so callers can't distinguish them from absent
  // ones.
  return MO.isImm() ? MO.getImm() : 0;
}

int TEXInstrInfo::getImmOffsetOperandIndex(unsigned Opcode) {
  KCLC_ASSERT(isISamWithImmOffset(Opcode) &&
              "should be called only for ISAMO MI");
  return Base::getISASrcOpdLoc(Opcode, 3).First;
}

unsigned TEXInstrInfo::getDstDataType(const MachineInstr &MI) {
  // The byte modifiers override the type of the opcode, so they are tested first.
  uint64_t Word = Base::getModifierVal(MI);
  if (Mod::ByteInFull.get(Word))
    return KGPU_DT_S8_32;
  if (Mod::ByteInHalf.get(Word))
    return KGPU_DT_S8_16;
  unsigned Type = InstrKind(MI).get(TEX::Type);
  uint64_t Mask = Mod::WriteMask.get(Word);
  // The first written component selects the register to examine: mask 0b0100 gives operand 2, as
  // results start at operand 0. An empty mask or a component beyond the results leaves the
  // opcode's type, and keeps getOperand from reaching a source.
  unsigned First = countTrailingZeros(Mask);
  ISAOperandLoc Dst = Base::getISADstOpdLoc(MI, 0);
  if (!Mask || !Dst.isPresent() || First >= Dst.size())
    return Type;
  bool IsHalf =
      KGPUOperandQueries::isHalfReg(MI, MI.getOperand(First).getReg());
  // Each half type precedes the full one in KGPU_DATA_TYPE.
  return IsHalf && Type % 2 ? Type - 1 : Type;
}

//===----------------------------------------------------------------------===//
// Modes
//===----------------------------------------------------------------------===//

// The fields of the mode operand.
static constexpr BitField Src2Mode{0, 3}, Src1Mode{3, 3}, Src1Class{6, 3};

bool TEXInstrInfo::canBeUniform(const MachineInstr &MI,
                                const MachineOperand &Source) {
  // Source must be an operand of MI itself, not a copy, since its number is derived from its
  // address.
  const int Index = MI.getOperandNo(&Source);
  const auto IsIn = [&](unsigned N) {
    const ISAOperandLoc Loc = Base::getISASrcOpdLoc(MI, N);
    return Loc.isPresent() && Index >= Loc.First && Index < Loc.End;
  };
  return IsIn(1) || (getTargetFeatureFlag(KF_SOURCE2_OFFSET) && IsIn(2));
}

ISA_TEX_SRC2_MODE TEXInstrInfo::getSrc2Mode(const MachineInstr &MI) {
  // Requires an instruction with a mode operand. fromTail only counts and would return another
  // operand without notice.
  return ISA_TEX_SRC2_MODE(Src2Mode.get(getMode(MI)));
}

/// Returns the mode with the same bases for identifiers that may differ between
/// lanes.
static ISA_TEX_SRC2_MODE getDivergentMode(ISA_TEX_SRC2_MODE Mode) {
  switch (Mode) {
  case ISA_TEX_SRC2_MODE_SLOT_UNIFORM:
    return ISA_TEX_SRC2_MODE_SLOT;
  case ISA_TEX_SRC2_MODE_BINDLESS_1BASE_UNIFORM:
    return ISA_TEX_SRC2_MODE_BINDLESS_1BASE;
  case ISA_TEX_SRC2_MODE_BINDLESS_2BASE_UNIFORM:
    return ISA_TEX_SRC2_MODE_BINDLESS_2BASE;
  // Immediate and divergent modes map to themselves, so a second call of setDivergentIDs changes
  // nothing.
  default:
    return Mode;
  }
}

bool TEXInstrInfo::hasUniformIDs(const MachineInstr &MI) {
  const ISA_TEX_SRC2_MODE Mode = getSrc2Mode(MI);
  // A mode is uniform exactly if it has a different divergent counterpart. A new uniform mode
  // therefore needs a case in getDivergentMode.
  return getDivergentMode(Mode) != Mode;
}

void TEXInstrInfo::setDivergentIDs(MachineInstr &MI) {
  auto &MO = const_cast<MachineOperand &>(fromTail(MI, 2));
  uint64_t Word = MO.getImm();
  // Only the low three bits change, and class and mode of source 1 survive: 213 (mode 5) becomes
  // 210 (mode 2).
  Src2Mode.set(Word, getDivergentMode(getSrc2Mode(MI)));
  MO.setImm(Word);
}

bool TEXInstrInfo::readsBaseFromA1(const MachineInstr &MI) {
  switch (getSrc2Mode(MI)) {
  case ISA_TEX_SRC2_MODE_BINDLESS_2BASE:
  case ISA_TEX_SRC2_MODE_BINDLESS_2BASE_IMM:
    return true;
  case ISA_TEX_SRC2_MODE_BINDLESS_2BASE_UNIFORM:
    // With this mode, it depends on the chip whether the second base is in A1.
    return getTargetFeatureFlag(KF_BINDLESS_MODE1_USES_A1);
  default:
    return false;
  }
}

unsigned TEXInstrInfo::getSrc1Mode(const MachineInstr &MI) {
  return Src1Mode.get(getMode(MI));
}

void TEXInstrInfo::setSrc1Mode(MachineInstr &MI, Src1ModeClass Class,
                               unsigned Mode) {
  auto &MO = const_cast<MachineOperand &>(fromTail(MI, 2));
  // Class and mode are written together because the mode has no meaning without its class; source
  // 2's mode is kept. Class 3 and mode 2 over source 2's mode 5 give 3 << 6 | 2 << 3 | 5 = 213.
  uint64_t Word = MO.getImm();
  Src1Class.set(Word, Class);
  Src1Mode.set(Word, Mode);
  MO.setImm(Word);
}

TEXInstrInfo::Src1ModeClass
TEXInstrInfo::getSrc1ModeClass(const MachineInstr &MI) {
  return Src1ModeClass(Src1Class.get(getMode(MI)));
}
