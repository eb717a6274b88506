//===- ALUInstrInfo.cpp - ALU instructions with 2 and 3 sources -----------===//

#include "CodeGen/Target/Instr/Classes/ALUInstrInfo.h"
#include "CodeGen/Target/ModifierWord.h"

using namespace llvm;
using namespace llvm::KGPU;

/// Returns a bit set of hardware opcodes.
template <typename... Ops> static constexpr uint64_t opcodes(Ops... Any) {
  return ((uint64_t(1) << Any) | ...);
}

bool ALU2InstrInfo::hasSrcRelAddr(InstrKind K) {
  KCLC_ASSERT(K.getClass() == KIC_ALU2 && "Not ALU2 instructions");
  return K.hasAny(ALU2::Src0Rel | ALU2::Src1Rel);
}

bool ALU2InstrInfo::isRelativeAddrAllowed(unsigned ISAOpcode, unsigned Src) {
  constexpr uint64_t Allowed =
      opcodes(ALU2_FADD, ALU2_FMIN, ALU2_FMAX, ALU2_FMUL, ALU2_FCMP, ALU2_FCMPV,
              ALU2_UADD, ALU2_IADD, ALU2_UCMP, ALU2_ICMP, ALU2_UMIN, ALU2_IMIN,
              ALU2_UMAX, ALU2_IMAX, ALU2_UCMPV, ALU2_ICMPV, ALU2_UMUL,
              ALU2_IMUL, ALU2_ISHL, ALU2_ISHR);
  return Src < 2 && Allowed >> ISAOpcode & 1;
}

bool ALU3InstrInfo::isShiftMaskMergeInstr(const MachineInstr &MI,
                                          bool ShiftsOnly) {
  InstrKind K = KGPUInstrInfoBase::getOperation(MI);
  return isShiftMaskMergeInstr(K) &&
         (!ShiftsOnly || K.getISAOpcode() <= ALU3_SHLG);
}

bool ALU3InstrInfo::canSwapFirstTwoSrcs(const MachineInstr &MI) {
  const InstrKind K(MI);
  // In SAD the first two modifiers don't belong to the sources: they select the
  // absolute value, and subtraction of the second source.
  if (K.has(ALU3::Sad)) {
    const uint64_t Word = KGPUInstrInfoBase::getModifierVal(MI);
    return !Mod::SrcMod[0].get(Word) && !Mod::SrcMod[1].get(Word);
  }
  return isMADInstruction(K) && !isMMAD32Instruction(K) &&
         K.getISAOpcode() != ALU3_UMADSH16 && K.getISAOpcode() != ALU3_IMADSH16;
}

bool ALU3InstrInfo::hasSrcRelAddr(InstrKind K) {
  KCLC_ASSERT(K.getClass() == KIC_ALU3 && "Not ALU3 instructions");
  return K.hasAny(ALU3::Src0Rel | ALU3::Src2Rel);
}

bool ALU3InstrInfo::isRelativeAddrAllowed(unsigned ISAOpcode, unsigned Src,
                                          bool AnySrc) {
  constexpr uint64_t Allowed =
      opcodes(ALU3_IMAD16, ALU3_UMAD24, ALU3_IMAD24, ALU3_FMAD16, ALU3_FMAD32,
              ALU3_HBSELECT, ALU3_BSELECT, ALU3_HISELECT, ALU3_ISELECT,
              ALU3_HFSELECT, ALU3_FSELECT, ALU3_DPACC);
  return (AnySrc || Src == 0 || Src == 2) && Allowed >> ISAOpcode & 1;
}
