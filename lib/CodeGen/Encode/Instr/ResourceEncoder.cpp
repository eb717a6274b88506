//===- ResourceEncoder.cpp - Encode buffer, image and constant accesses ---===//
//
// Encodes accesses to buffers, images and constant buffers. The descriptor of
// the resource is in a slot, whose number is an immediate or in a register, or
// in a table in memory (bindless). The mode field of the instruction specifies
// which of these it is. The index in a table can be relative to a base.
//
// Also encodes less frequent instructions of the same class: pipes, copies from
// memory to constant registers, ray intersection and tree traversal, and loads
// and stores of matrix blocks.
//
//===----------------------------------------------------------------------===//

#include "Chip/TargetFeatures.h"
#include "CodeGen/Encode/Instr/InstrEncoder.h"
#include "CodeGen/Target/KGPUTargetMachine.h"

using namespace llvm;
using F = CInstrIsaLDST;

/// Whether a bindless mode has a base ID.
static bool isBaseRelative(unsigned Mode) { return Mode >= 4 && Mode <= 6; }

/// Counts the registers of \p Opd, and returns the encoding of the first
/// register. Returns the absolute value of an immediate.
unsigned KGPUInstrEncoder::encodeRegisters(const MachOpdSet &Opd) {
  if (Opd.isImm())
    return std::abs(Opd.getImm(0));
  if (!Opd.isReg() || Opd.getNumElems() == 0)
    return 0;
  if (Opd.getReg(0) != KGPU::HW_R63)
    countRegister(Opd.getReg(0), Opd.getNumElems() - 1);
  return getNumber(Opd.getReg(0));
}

void KGPUInstrEncoder::encodeResource(const MachineInstr &MI, uint64_t &Word) {
  const MachOpdSet Slot = KGPUInstrInfo::getISASrcOpd(MI, 2);
  const unsigned Number = encodeRegisters(Slot);
  KCLC_ASSERT(Number < 256 && "LDST Src2 is in invalid range.");
  F::DstAddr.set(Word, Number);

  unsigned Mode = 0, Base = 0;
  if (!KGPUInstrInfo::hasBindlessOps(MI)) {
    enum { InSlot, InUniformRegister, InRegister };
    Mode = !Slot.isReg()                                  ? InSlot
           : KGPU::UGPRCRegClass.contains(Slot.getReg(0)) ? InUniformRegister
                                                          : InRegister;
  } else {
    Mode = LDSTInstrInfo::getSrc2Mode(MI).getImm();
    if (isBaseRelative(Mode)) {
      const bool Extended = getTargetFeatureFlag(KF_EXTENDED_BASE_IDS);
      Base = LDSTInstrInfo::getBaseID(MI).getImm();
      KCLC_ASSERT((!Extended || Base < 32) && "BaseID must be 0-31");
      KCLC_ASSERT((Extended || Base < 8) && "BaseID must be 0-7");
    }
  }
  F::Src2Mode.set(Word, Mode);
  F::Base.set(Word, Base);
  F::BaseHigh.set(Word, F::BaseHigh.get(Word) || Base >= 8);
  if (Program.isNewGraphics() && isBaseRelative(Mode))
    (KGPUInstrInfo::isLDC(MI) ? Facts.BaseRelConstUsed : Facts.BaseRelUavUsed) =
        true;
}

static bool isStore(const MachineInstr &MI) {
  return LDSTInstrInfo::isSTGB(MI) || LDSTInstrInfo::isSTIB(MI);
}

void KGPUInstrEncoder::recordResourceUse(const MachineInstr &MI) {
  const uint64_t Modifiers = KGPUInstrInfo::getModifierVal(MI);
  const bool Atomic = KGPUInstrInfo::isAtomicInstruction(MI);
  const bool Stores = isStore(MI);
  const bool Loads = KGPUInstrInfo::isLDGB(MI) || LDSTInstrInfo::isLDIB(MI);
  Facts.HasSTIB |= LDSTInstrInfo::isSTIB(MI);
  if (Program.isDX11() && getTargetFeatureFlag(KF_HAS_MK4_ENCODING)) {
    const bool Typed =
        Mod::TypedAccess.get(Modifiers) && LDSTInstrInfo::isTypedUAV(MI);
    Facts.TypedUavLoadUsed |= Atomic || (Loads && Typed);
    Facts.TypedUavStoreUsed |= Atomic || (Stores && Typed);
  }
  if (Program.isNewGraphics() && (Stores || Atomic) &&
      KGPUInstrInfo::hasBindlessOps(MI))
    Facts.BindlessWriteUsed = true;
}

/// Returns the register of an atomic that is encoded: the first one of its
/// result. The data have no field, and are in the registers after the result,
/// even if that is \p Unused and not written.
static Register getFirstAtomicRegister(const MachineInstr &MI, bool Unused) {
  const MachOpdSet Result = KGPUInstrInfo::getISADstOpd(MI, 0);
  if (KGPUInstrInfo::isUnaryAtomicInstruction(MI))
    return Unused ? Register(KGPU::R0_0) : Result.getReg(0);
  const ISAOperandLoc Loc = KGPUInstrInfo::getISADstOpdLoc(MI, 0);
  const MachOpdSet Data =
      KGPUInstrInfo::getISASrcOpd(MI, KGPUInstrInfo::getNumISASrcOpds(MI) - 1);
  const Register First = Data.getReg(0) - Loc.size();
  KCLC_ASSERT((Unused || Result.getReg(0) == First) &&
              "the data of a buffer atomic must follow its result");
  return First;
}

/// Whether \p MI is an atomic whose result is discarded.
static bool hasNoResult(const MachineInstr &MI) {
  return KGPUInstrInfo::isAtomicInstruction(MI) && MI.getOperand(0).isReg() &&
         MI.getOperand(0).getReg() == KGPU::HW_R63;
}

void KGPUInstrEncoder::encodeBufferData(const MachineInstr &MI,
                                        uint64_t &Word) {
  const bool IsAtomic = KGPUInstrInfo::isAtomicInstruction(MI);
  const MachOpdSet Dst = KGPUInstrInfo::getISADstOpd(MI, 0);
  if (KGPUInstrInfo::isLDIBK(MI)) {
    const unsigned Length = LDSTInstrInfo::getDataLength(MI);
    KCLC_ASSERT(Length && "Shouldn't load 0 elements");
    F::Dst.set(Word, Length - 1);
    F::DstMode.set(Word, 1);
  } else if (isStore(MI)) {
    F::Dst.set(Word, encodeRegisters(KGPUInstrInfo::getISASrcOpd(MI, 0)));
  } else if (IsAtomic) {
    encodeRegisters(Dst);
    encodeRegisters(KGPUInstrInfo::getISASrcOpd(
        MI, KGPUInstrInfo::getNumISASrcOpds(MI) - 1));
    F::Dst.set(Word, getNumber(getFirstAtomicRegister(MI, hasNoResult(MI))));
  } else {
    F::Dst.set(Word, encodeRegisters(Dst));
  }
  if (!KGPUInstrInfo::isResQuery(MI) && !isStore(MI))
    F::DstRel.set(Word, Mod::AtomicFlag.get(KGPUInstrInfo::getModifierVal(MI)));
  if (IsAtomic)
    F::DstMode.set(Word, 1);
}

/// Returns the bit that specifies relative addressing of source 0 in other
/// classes. Here it has another meaning for each kind of access.
static bool getSource0Flag(const MachineInstr &MI) {
  if (KGPUInstrInfo::isAtomicInstruction(MI)) {
    if (getTargetFeatureFlag(KF_HAS_MK5_ISA) &&
        getTargetFeatureFlag(KF_OOB_ATOMIC_NO_RESULT))
      return hasNoResult(MI) ||
             (MI.getOperand(0).isReg() && MI.getOperand(0).isDead());
    return Mod::Shr.get(KGPUInstrInfo::getModifierVal(MI));
  }
  if (isStore(MI) || (InstrKind(MI).getISAOpcode() == LDST_LDIB &&
                      getTargetFeatureFlag(KF_PACKED_LDST)))
    return KGPUInstrInfo::isPackedWriteOrRead(MI);
  return KGPUInstrInfo::isLDGB(MI) != KGPUInstrInfo::isHWAddr(MI);
}

void KGPUInstrEncoder::encodeBufferAccess(const MachineInstr &MI,
                                          uint64_t &Word) {
  recordResourceUse(MI);
  encodeResource(MI, Word);
  encodeBufferData(MI, Word);

  // Coordinates.
  if (!KGPUInstrInfo::isResQuery(MI)) {
    const bool Typed = LDSTInstrInfo::isTypedUAV(MI);
    const MachOpdSet Coords = KGPUInstrInfo::getISASrcOpd(MI, 1);
    F::Src1Imm.set(Word,
                   Coords.isImm() || LDSTInstrInfo::isAtomicRangeIncDec(MI));
    F::Src1.set(Word, encodeRegisters(Coords));
    const unsigned Components =
        KGPUInstrInfo::isAtomicInstruction(MI)
            ? KGPUInstrInfo::getISADstOpd(MI, 0).getNumElems()
            : LDSTInstrInfo::getDataLength(MI);
    const bool Implied = KGPUInstrInfo::isLDGB(MI) && Typed;
    F::DataLength.set(Word, Implied ? 0 : (Components - 1) & 3);
    F::Typed.set(Word, Typed);
  }
  F::Dimension.set(Word, KGPUInstrInfo::getDimFromOOBInstrMk4(MI) & 3);
  F::Src0Rel.set(Word, getSource0Flag(MI));

  // A further immediate offset replaces the opcode.
  if (LDSTInstrInfo::isLdibStibWithImmOffset(MI) &&
      getTargetFeatureFlag(KF_SUPPORTS_IMM_BUFFER_OFFSET)) {
    const uint64_t Offset =
        MI.getOperand(LDSTInstrInfo::getImmOffsetOperandIndex(MI.getOpcode()))
            .getImm();
    F::OffsetLow.set(Word, Offset & F::OffsetLow.max());
    // High base IDs use the same bits.
    if (!F::BaseHigh.get(Word))
      F::OffsetHigh.set(Word, Offset >> F::OffsetLow.Width);
    F::Src1Imm.set(Word, 1);
  }
}

void KGPUInstrEncoder::encodeConstantLoad(const MachineInstr &MI,
                                          uint64_t &Word) {
  const bool ToConstants = KGPUInstrInfo::isLDCK(MI);
  const MachOpdSet Component = KGPUInstrInfo::getISASrcOpd(MI, 0);
  const MachOpdSet Element = KGPUInstrInfo::getISASrcOpd(MI, 1);
  encodeResource(MI, Word);
  F::Src0Rel.set(Word, !KGPUInstrInfo::isHWAddr(MI));
  F::Src1Imm.set(Word, Element.isImm());
  const unsigned Number = encodeRegisters(Element);
  KCLC_ASSERT(Number < 256 && "src1 eleidx too large");
  F::Src1.set(Word, Number);
  if (ToConstants) {
    const unsigned Length = LDSTInstrInfo::getDataLength(MI);
    KCLC_ASSERT(Length && "Shouldn't load 0 elements");
    F::Dst.set(Word, Length - 1);
    F::DstMode.set(Word, 1);
    return;
  }
  const MachOpdSet Dst = KGPUInstrInfo::getISADstOpd(MI, 0);
  const bool Uniform = KGPUInstrInfo::isLDCU(MI);
  KCLC_ASSERT((Uniform || !KGPURegisterInfo::isUniformReg(Dst.getReg(0))) &&
              "regular ldc cannot write uGPR");
  const unsigned CompId =
      Component.isMemory() ? Component.getMemory().Offset : Component.getImm(0);
  KCLC_ASSERT(CompId < 4);
  F::Dst.set(Word, encodeRegisters(Dst));
  F::Dimension.set(Word, CompId);
  F::Typed.set(Word, Uniform);
  F::DataLength.set(Word, (Dst.getNumElems() - 1) & 3);
}

/// Encodes accesses to a hardware pipe between kernels.
void KGPUInstrEncoder::encodePipe(const MachineInstr &MI, uint64_t &Word) {
  const InstrKind Kind(MI);
  F::DstMode.set(Word, Kind.is(KGPU::PIPCw, KGPU::PIPRw));
  F::Src0Rel.set(Word, 1);
  F::Src0.set(Word, encodeRegisters(KGPUInstrInfo::getISASrcOpd(MI, 0)));
  if (Kind.is(KGPU::PIPRr, KGPU::PIPRw)) {
    F::Dst.set(Word, encodeRegisters(KGPUInstrInfo::getISADstOpd(MI, 0)));
    F::Src1.set(Word, encodeRegisters(KGPUInstrInfo::getISASrcOpd(MI, 1)));
  }
}

void KGPUInstrEncoder::encodeResourceAccess(const MachineInstr &MI,
                                            uint64_t &Word) {
  // Global and image accesses share their opcodes in this form.
  if (KGPUInstrInfo::isLDGB(MI))
    F::ExtendedOpCode.set(Word, 6);
  else if (LDSTInstrInfo::isSTGB(MI))
    F::ExtendedOpCode.set(Word, 29);

  const MachOpdSet Src1 = KGPUInstrInfo::getISASrcOpd(MI, 1);
  const bool FullSrc1 = Src1.isReg() && Src1.getNumElems() &&
                        KGPURegisterInfo::isFullReg(Src1.getReg(0));
  F::Flag21.set(Word, getTargetFeatureFlag(KF_LDST_SIGN_EXTEND)
                          ? LDSTInstrInfo::isLDSTSignExtendCand(MI) && FullSrc1
                          : LDSTInstrInfo::isUAV(MI));

  if (LDSTInstrInfo::isPipe(MI)) {
    encodePipe(MI, Word);
  } else if (LDSTInstrInfo::isTTUInstruction(MI)) {
    const unsigned Ray = encodeRegisters(KGPUInstrInfo::getISASrcOpd(MI, 0));
    F::Dst.set(Word, Ray);
    F::DstAddr.set(Word, encodeRegisters(KGPUInstrInfo::getISADstOpd(MI, 0)));
    F::Src0.set(Word, Ray);
    F::Src1.set(Word, encodeRegisters(Src1));
  } else if (KGPUInstrInfo::isLDC(MI)) {
    encodeConstantLoad(MI, Word);
  } else {
    encodeBufferAccess(MI, Word);
  }
}

/// Encodes copies from global memory to constant registers.
void KGPUInstrEncoder::encodeConstantCopy(const MachineInstr &MI,
                                          uint64_t &Word) {
  const unsigned Number =
      getNumber(KGPUInstrInfo::getISADstOpd(MI, 0).getReg(0));
  const MachOpdSet::MemoryRef Address =
      KGPUInstrInfo::getISASrcOpd(MI, 0).getMemory();
  KCLC_ASSERT(KGPU::UGPRCRegClass.contains(Address.Base) &&
              "LDGK must use UGPR for src0 gaddr");
  countRegister(Address.Base, 1);
  F::Dst.set(Word, Number & F::Dst.max());
  F::DstRel.set(Word, Number > 127);
  F::DstMode.set(Word, 1);
  F::Src0Rel.set(Word, 1);
  F::Src0Addr.set(Word, getNumber(Address.Base));
  F::Src0Wide.set(Word, Address.Offset & F::Src0Wide.max());
  F::Src1Imm.set(Word, 1);
  F::Src1.set(Word, (LDSTInstrInfo::getDataLength(MI) - 1) & F::Src1.max());
  F::Src2Type.set(Word, Mod::Unlock.get(KGPUInstrInfo::getModifierVal(MI)));
}

void KGPUInstrEncoder::encodeRayIntersection(const MachineInstr &MI,
                                             uint64_t &Word) {
  const Register Base = MI.getOperand(5).getReg();
  F::Dst.set(Word, encodeRegisters(KGPUInstrInfo::getISADstOpd(MI, 0)));
  F::DstAddr.set(Word, encodeRegisters(KGPUInstrInfo::getISASrcOpd(MI, 2)));
  F::Src0.set(Word, getNumber(MI.getOperand(7).getReg()));
  F::Src0Addr.set(Word, getNumber(Base) & F::Src0Addr.max());
  F::Src1.set(Word, encodeRegisters(KGPUInstrInfo::getISASrcOpd(MI, 1)));
  F::ConstBase.set(Word, KGPURegisterInfo::isConstReg(Base));
}

/// Encodes transfers of a matrix block between the registers of a wave and
/// memory. The registers aren't counted.
void KGPUInstrEncoder::encodeBlockTransfer(const MachineInstr &MI,
                                           uint64_t &Word) {
  auto Source = [&](unsigned N) { return KGPUInstrInfo::getISASrcOpd(MI, N); };
  auto Number = [&](const MachOpdSet &Set) { return getNumber(Set.getReg(0)); };
  if (LDSTInstrInfo::isLdlBlk(MI)) {
    const MachOpdSet Address = Source(0);
    const bool Immediate = Address.getReg(0) == KGPU::HW_NULL0;
    F::OpCode.set(Word, InstrKind(MI).getISAOpcode());
    F::Dst.set(Word, Number(KGPUInstrInfo::getISADstOpd(MI, 0)));
    F::Src1.set(Word, Number(Source(2)));
    F::Src0Imm.set(Word, Immediate);
    F::Src0.set(Word, Immediate ? Address.getImm(1) & 0xFF : Number(Address));
    if (Immediate)
      F::Src0Addr.set(Word, Number(Source(1)));
    return;
  }
  const bool ToConstants = LDSTInstrInfo::isLdibBlkC(MI);
  const bool Stores = LDSTInstrInfo::isStibBlk(MI);
  constexpr unsigned BlockDimension = 0x1C;
  MachOpdSet Coords;
  const unsigned Dimension = KGPUInstrInfo::getDimForWMM(MI, Coords);
  F::Src0Hi.set(Word, ((Dimension - 1) | BlockDimension) & F::Src0Hi.max());
  F::ExtendedOpCode.set(Word, InstrKind(MI).getISAOpcode());
  F::Flag21.set(Word, 1);
  F::Src0Imm.set(Word, 1);
  F::Src1.set(Word, Number(Stores ? Source(2) : Coords));
  F::Dst.set(Word, Number(Source(ToConstants ? 2 : 0)));
  F::DstAddr.set(Word, Source(ToConstants ? 3 : 4).getImm(0) & 0xFF);
  F::Src2Type.set(Word, 1);
}
