//===- FlowEncoder.cpp - Encode branches, calls and NOPs ------------------===//
//
// Encodes the instruction class for control flow, such as branches, jumps,
// calls, predication and NOPs. The offset of a branch or call is written when
// all addresses are known (MachineCode.h). Also records facts for the metadata
// of the program, such as calls and pixel kills.
//
//===----------------------------------------------------------------------===//

#include "Chip/TargetFeatures.h"
#include "CodeGen/Encode/Instr/InstrEncoder.h"
#include "CodeGen/Target/KGPUTargetMachine.h"
#include "llvm/ADT/Sequence.h"
#include "llvm/IR/Function.h"

using namespace llvm;

/// Returns the branch type. These instructions share an ISA opcode.
static unsigned getBranchType(unsigned Opcode) {
  switch (Opcode) {
  case KGPU::BRANCH:
    return 0;
  case KGPU::BRAO:
    return 1;
  case KGPU::BRAA:
    return 2;
  case KGPU::BRAC:
    return 3;
  case KGPU::BANY:
    return 4;
  case KGPU::BALL:
    return 5;
  default:
    KCLC_UNREACHABLE("unknown branch");
  }
}

/// Encodes the number of lanes of GETLAST, which is in the predicate field.
static unsigned getLaneCountCode(const MachineInstr &MI) {
  const int64_t Lanes = MI.getOperand(0).getImm();
  if (MI.getOpcode() == KGPU::GETLAST_MULTI) {
    KCLC_ASSERT(getTargetFeatureFlag(KF_SUPPORTS_GETLAST_MULTI));
    KCLC_ASSERT(Lanes == 2 || Lanes == 4 || Lanes == 8);
    return Log2_32(Lanes) - 1;
  }
  KCLC_ASSERT(Lanes == 8 ||
              ((Lanes == 16 || Lanes == 32) &&
               getTargetFeatureFlag(KF_SUPPORTS_WAVELEVEL_BROADCASTACTIVE)));
  return Log2_32(Lanes) - 2;
}

/// Returns the component of the predicate in operand \p N.
static unsigned getPredicate(const MachineInstr &MI, unsigned N) {
  const MachineOperand &MO = MI.getOperand(N);
  if (!MO.isReg() || !KGPU::PredRCRegClass.contains(MO.getReg()))
    fatal_error("BRANCH src0 has to be predicate register ");
  return MO.getReg() - KGPU::P0_0;
}

void KGPUInstrEncoder::encodeTarget(const MachineInstr &MI, uint64_t &Word) {
  const InstrKind Kind(MI);
  // Without JoinPointFlag, the hardware finds the end of predicated code
  // itself.
  if (Kind.is(KGPU::PREDT, KGPU::PREDF) && !TM.CompileOpts.JoinPointFlag)
    return;
  if (Kind.is(KGPU::JUMP_IMM) && MI.getOperand(0).isImm()) {
    CInstrIsaFLOW::Target.set(
        Word, uint32_t(MI.getOperand(0).getImm() - Code.getPC()));
    return;
  }
  if (!InPreamble)
    Facts.Branches.push_back({Code.getPC(), InMainBody, InEntryBlock});
  for (const MachineOperand &MO : MI.explicit_operands()) {
    if (MO.isMBB())
      return Code.refer(*MO.getMBB());
    if (!MO.isGlobal())
      continue;
    if (const auto *Callee = dyn_cast<Function>(MO.getGlobal()))
      return Code.refer(*Callee);
    // The offset is the number of a yield: the target is its return address.
    return Code.referToYield(MO.getOffset());
  }
  KCLC_ASSERT(!MI.isCall() && "Callee function not found");
  KCLC_ASSERT(!MI.isBranch() && "branch without a target");
}

void KGPUInstrEncoder::encodeNop(const MachineInstr &MI, uint64_t &Word) {
  using F = CInstrIsaFLOW;
  constexpr uint64_t MaxNops = 6;
  const uint64_t Modifiers = KGPUInstrInfo::getModifierVal(MI);
  const uint64_t Count = MI.getOperand(0).getImm();
  if (Count > MaxNops)
    fatal_error("number of nops exceed max of 6!");
  F::NopCount.set(Word, Count);
  F::NopFlag48.set(Word, Mod::NopFlags[0].get(Modifiers));
  if (TM.CompileOpts.AttributeInsertionA)
    F::NopFlags[0].set(Word, Mod::NopFlags[1].get(Modifiers));
  if (TM.CompileOpts.AttributeInsertionB)
    F::NopFlags[1].set(Word, Mod::NopFlags[2].get(Modifiers));
  if (TM.CompileOpts.EncodingLatencyFlag)
    F::NopFlags[2].set(Word, Mod::EndOfShader.get(Modifiers));
  Facts.Stats.NopSlots += Count + 1;
  Facts.Stats.FlowSlots += Count;
}

/// Encodes the condition of a branch.
void KGPUInstrEncoder::encodeCondition(const MachineInstr &MI, uint64_t &Word) {
  using F = CInstrIsaFLOW;
  const uint64_t Modifiers = KGPUInstrInfo::getModifierVal(MI);
  F::BrType.set(Word, getBranchType(MI.getOpcode()));
  if (MI.getOpcode() == KGPU::BRAC) {
    Facts.BooleanConstants.emplace_back();
    for (unsigned I = 0; I < Facts.BooleanConstants.back().size(); ++I)
      Facts.BooleanConstants.back()[I] = MI.getOperand(I).getImm();
    F::ConstIdx.set(Word, MI.getOperand(0).getImm() & F::ConstIdx.max());
    return;
  }
  F::Src0Comp.set(Word, getPredicate(MI, 0));
  if (getTargetFeatureFlag(KF_SUBGROUP_SIZE_IS_WAVE_SIZE))
    F::WavePairSplit.set(Word, Mod::WavePairSplit.get(Modifiers));
  if (MI.getOpcode() == KGPU::BRAA || MI.getOpcode() == KGPU::BRAO) {
    F::Src1Comp.set(Word, getPredicate(MI, 1));
    F::Src1Neg.set(Word, Mod::SrcMod[1].get(Modifiers) & Mod::Negate);
  }
}

void KGPUInstrEncoder::encodeFlowOperands(const MachineInstr &MI,
                                          uint64_t &Word) {
  using F = CInstrIsaFLOW;
  switch (MI.getOpcode()) {
  case KGPU::BRAA:
  case KGPU::BRAO:
  case KGPU::BRANCH:
  case KGPU::BANY:
  case KGPU::BALL:
  case KGPU::BRAC:
    return encodeCondition(MI, Word);
  case KGPU::KILLFIBER:
    return F::Src0Comp.set(Word, getPredicate(MI, 0));
  case KGPU::PREDT:
  case KGPU::PREDF:
    KCLC_ASSERT(getPredicate(MI, 0) == 0 && "predication reads only P0.X");
    return;
  case KGPU::GETLAST:
  case KGPU::GETLAST_MULTI:
    F::Src0Comp.set(Word, getLaneCountCode(MI));
    return F::Src0Neg.set(Word, MI.getOpcode() == KGPU::GETLAST_MULTI);
  case KGPU::NOP:
    return encodeNop(MI, Word);
  default:
    return;
  }
}

/// Records facts about control flow for the metadata sections, and the address
/// of yields.
void KGPUInstrEncoder::recordFlow(const MachineInstr &MI) {
  switch (MI.getOpcode()) {
  case KGPU::KILLFIBER:
    Facts.KillCount += 1;
    return;
  case KGPU::CALL:
  case KGPU::CALLPC:
  case KGPU::CALL_DYNAMIC:
    Facts.HasCall = true;
    return;
  case KGPU::YIELD:
    Code.startYield(MI.getOperand(1).getImm());
    return;
  case KGPU::END:
    if (Facts.EndPC == 0)
      Facts.EndPC = Code.getPC() + 1;
    return;
  case KGPU::SHPE:
    if (TM.hasEarlyPreamble())
      Facts.PreambleEndPC = Code.getPC();
    if (TM.CompileOpts.EncoderRegFlag)
      AliasedRegs.clear();
    return;
  default:
    return;
  }
}

uint64_t KGPUInstrEncoder::encodeFlow(const MachineInstr &MI) {
  using F = CInstrIsaFLOW;
  const uint64_t Modifiers = KGPUInstrInfo::getModifierVal(MI);
  const unsigned Opcode = InstrKind(MI).getISAOpcode();

  uint64_t Word = 0;
  F::Class.set(Word, KIC_FLOW);
  encodeCommonFlags(MI, Word);
  F::OpCode.set(Word, Opcode & F::OpCode.max());
  F::OpCodeHigh.set(Word, Opcode > F::OpCode.max());
  F::Src0Neg.set(Word, Mod::SrcMod[0].get(Modifiers) == Mod::Negate);
  encodeFlowOperands(MI, Word);
  recordFlow(MI);
  encodeTarget(MI, Word);
  return Word;
}
