//===- SyncEncoder.cpp - Encode barriers, fences and aliases --------------===//
//
// Encodes the instruction class for synchronisation, such as barriers and
// fences. It also contains ALIAS. Usually, an ALIAS makes up to four register
// numbers represent a literal, constant registers or other registers, in the
// sources of the next instruction that isn't an ALIAS.
//
//===----------------------------------------------------------------------===//

#include "Chip/TargetFeatures.h"
#include "CodeGen/Encode/Instr/InstrEncoder.h"
#include "CodeGen/Target/KGPUTargetMachine.h"
#include "llvm/IR/Constants.h"

using namespace llvm;

/// Whether the instruction after the aliases writes memory.
static bool isFollowedByWrite(const MachineInstr &Alias) {
  auto Next = std::next(Alias.getIterator());
  while (Next != Alias.getParent()->instr_end() &&
         (Next->isInsideBundle() || SYNCInstrInfo::isAliasInstruction(*Next)))
    ++Next;
  KCLC_ASSERT(Next != Alias.getParent()->instr_end() &&
              "alias without an instruction that reads it");
  const unsigned Opcode = InstrKind(*Next).getISAOpcode();
  return KGPUInstrInfo::isGenericStore(*Next) || Opcode == LDST_G2L ||
         Opcode == LDST_L2G || LDSTInstrInfo::isSTIB(*Next) ||
         KGPUInstrInfo::isAtomicInstruction(*Next);
}

static unsigned getAliasType(const MachineInstr &MI, Register Dst,
                             bool FromConstant) {
  constexpr unsigned FullBit = 4, ConstantBit = 8;
  switch (MI.getOpcode()) {
  case KGPU::HFALIASi:
    return 16;
  case KGPU::HIALIASi:
    return 17;
  case KGPU::FALIASi:
    return 20;
  case KGPU::IALIASi:
    return 21;
  default:
    break;
  }
  const bool Full = !KGPURegisterInfo::isHalfReg(Dst);
  return (Full ? FullBit : 0) | (FromConstant ? ConstantBit : 0);
}

/// An alias redefines up to four consecutive registers for the next
/// instruction, as constants or other registers.
void KGPUInstrEncoder::encodeAlias(const MachineInstr &MI, uint64_t &Word) {
  using F = CInstrIsaSYNC;
  const uint64_t Modifiers = KGPUInstrInfo::getModifierVal(MI);
  const MachOpdSet Dst = KGPUInstrInfo::getISADstOpd(MI, 0);
  const unsigned Count = Dst.getNumElems();
  KCLC_ASSERT(Count != 0 && "Alias without source??");
  KCLC_ASSERT(Count <= 4 && "Alias with too many sources.");
  for (unsigned I = 0; I < Count; ++I)
    AliasedRegs.insert(Dst.getReg(I));

  const MachineOperand &First =
      MI.getOperand(KGPUInstrInfo::getISASrcOpdLoc(MI, 0).First);
  const bool FromConstant =
      First.isReg() && KGPURegisterInfo::isConstReg(First.getReg());
  const bool IsRT = Mod::RenderTarget.get(Modifiers);
  KCLC_ASSERT(!(Count > 1 && IsRT) && "AliasRT can only have one source.");
  KCLC_ASSERT((Count == 1 || getTargetFeatureFlag(KF_SUPPORTS_MULTI_ALIAS)) &&
              "Alias with more than one source not supported.");
  KCLC_ASSERT(!(Count > 2 && FromConstant) &&
              "Alias with too many const sources.");

  uint64_t Value = 0;
  if (First.isFPImm()) {
    Value = First.getFPImm()->getValueAPF().bitcastToAPInt().getZExtValue();
  } else if (First.isImm()) {
    Value = uint32_t(First.getImm());
  } else {
    const unsigned Bits = FromConstant ? 12 : 8;
    for (unsigned I = 0; I < Count; ++I)
      Value |= uint64_t(getNumber(KGPUInstrInfo::getISASrcOpd(MI, I).getReg(0)))
               << I * Bits;
  }

  F::GlobalFence.set(Word, 0);
  F::MemTypeFlag.set(Word, 0);
  F::AliasValue.set(Word, Value);
  F::Dst.set(Word, getNumber(Dst.getReg(0)));
  F::AliasGroup.set(Word,
                    Mod::RelAddrRange.get(Modifiers) & F::AliasGroup.max());
  F::AliasFlag46.set(Word, Mod::AliasFlag.get(Modifiers));
  F::IsRT.set(Word, IsRT);
  F::AliasType.set(Word, getAliasType(MI, Dst.getReg(0), FromConstant));
  F::AliasCount.set(Word, Count - 1);
  if (getTargetFeatureFlag(KF_ALIAS_LOOKAHEAD))
    F::NextWrites.set(Word, isFollowedByWrite(MI));
}

uint64_t KGPUInstrEncoder::encodeSync(const MachineInstr &MI) {
  using F = CInstrIsaSYNC;
  const InstrKind Kind(MI);
  uint64_t Word = 0;
  F::Class.set(Word, KIC_SYNC);
  encodeCommonFlags(MI, Word);
  F::OpCode.set(Word, Kind.getISAOpcode() & F::OpCode.max());
  F::SyncAttr.set(Word, Kind.get(KGPU::SYNC::Code));
  F::GlobalFence.set(Word, KGPUInstrInfo::isGlobalFence(MI) ||
                               KGPUInstrInfo::isNeedDCacheClean(MI));
  F::MemTypeFlag.set(Word, !Kind.has(KGPU::SYNC::Local));
  if (Kind.is(KGPU::AVGS, KGPU::UVGS)) {
    F::Rate0.set(Word, MI.getOperand(0).getImm() & F::Rate0.max());
    F::Rate1.set(Word, MI.getOperand(1).getImm() & F::Rate1.max());
    if (Kind.is(KGPU::AVGS) && F::Rate0.get(Word) == 0)
      F::Rate3.set(Word, MI.getOperand(3).getImm() & F::Rate3.max());
  } else if (SYNCInstrInfo::isAliasInstruction(MI)) {
    encodeAlias(MI, Word);
  }
  return Word;
}
