//===- OpcodeQueries.cpp - Classes, sizes and latencies of instructions ---===//

#include "CodeGen/Target/Instr/OpcodeQueries.h"
#include "Chip/Latencies.h"
#include "Chip/TargetFeatures.h"
#include "CodeGen/State/RegisterHints.h"
#include "CodeGen/Target/Instr/Classes/ALUInstrInfo.h"
#include "CodeGen/Target/Instr/Classes/MOVCVTInstrInfo.h"
#include "CodeGen/Target/Instr/MemoryQueries.h"
#include "CodeGen/Target/KGPUTargetMachine.h"
#include "llvm/IR/InlineAsm.h"

using namespace llvm;
using namespace llvm::KGPU;

using Base = KGPUInstrInfoBase;
using Operands = KGPUOperandQueries;
using Memory = KGPUMemoryQueries;

//===----------------------------------------------------------------------===//
// Classes of instructions
//===----------------------------------------------------------------------===//

static bool isPostScheduled(const MachineFunction &MF) {
  // ITEX and ITEXMUL need the long sync only under this option, see isLongSyncInstr.
  return KGPUTargetMachine::get(MF).CompileOpts.ScheduleAllocated;
}

// Accepts null, which needs no sync.
bool KGPUOpcodeQueries::isLongSyncInstr(const MachineInstr *MI) {
  if (!MI)
    return false;
  if (isTextureInstruction(MI))
    return true;
  if (InstrKind(MI).is(ITEX, ITEXMUL))
    return isPostScheduled(*MI->getMF());
  // Only accesses known to be local are exempt. A generic address may turn out to be local at run
  // time, but it still counts as long.
  return Memory::isLDST(MI) && Memory::getMemType(MI) != MEM_LOCAL;
}

bool KGPUOpcodeQueries::isDynamicWavePairingSplitPoint(const MachineInstr &MI) {
  // KILLFIBER is a split point in any case, a conditional branch only if its modifier word says
  // so.
  return InstrKind(MI).is(KILLFIBER) ||
         (FLOWInstrInfo::isConditionalBranch(MI) &&
          Mod::WavePairSplit.get(Base::getModifierVal(MI)));
}

bool KGPUOpcodeQueries::isRelAddrInstruction(InstrKind K) {
  return MOVCVTInstrInfo::isMOVA0Instr(K) || MOVCVTInstrInfo::isMOVA1Instr(K) ||
         K.hasAny(MOV::SrcRel | MOV::DstRel | MOV::SrcLocal) ||
         K.hasAny(ALU2::Src0Rel | ALU2::Src1Rel | ALU2::Src0Local |
                  ALU2::Src1Local) ||
         K.hasAny(ALU3::Src0Rel | ALU3::Src2Rel | ALU3::Src0Local |
                  ALU3::Src2Local);
}

bool KGPUOpcodeQueries::isLMBroadcastInstruction(InstrKind K) {
  // getMemType reports local memory for direct sources as well, so this also matches instructions
  // that isRelAddrInstruction leaves out, as it doesn't test the Direct flags.
  return isALU(K) && Memory::getMemType(K) == MEM_LOCAL;
}

//===----------------------------------------------------------------------===//
// Pseudo instructions
//===----------------------------------------------------------------------===//

bool KGPUOpcodeQueries::isFakeInstruction(InstrKind K) {
  // Inline assembly shares the internal class but emits real code, so it has to be excluded by
  // opcode.
  return Base::getInstrClass(K) == KIC_INTERNAL &&
         !K.is(TargetOpcode::INLINEASM, TargetOpcode::INLINEASM_BR);
}

unsigned KGPUOpcodeQueries::getInsertLength(const MachineInstr &MI) {
  KCLC_ASSERT(isInsert(MI) &&
              "non-insert instruction passed to getInsertLength");
  // Each register of the vector accounts for two explicit operands, besides four others: 12
  // operands give (12 - 4) / 2 = 4.
  return (MI.getNumExplicitOperands() - 4) / 2;
}

//===----------------------------------------------------------------------===//
// Size and latency
//===----------------------------------------------------------------------===//

/// A semicolon separates statements, and so does a newline followed by a tab.
static unsigned countStatements(StringRef Asm) {
  // Starts at one, so even an empty string counts as a statement.
  unsigned Statements = 1;
  while (true) {
    // npos is the largest size_t, so the minimum is the nearest separator, and it is npos only if
    // neither was found.
    size_t End = std::min(Asm.find(';'), Asm.find("\n\t"));
    if (End == StringRef::npos)
      return Statements;
    // Skips the separator, one character for a semicolon and two for the newline with its tab, and
    // then spaces. If nothing is left, the separator ended the last statement: "nop; nop;" counts
    // as 2.
    Asm = Asm.drop_front(End + (Asm[End] == ';' ? 1 : 2)).ltrim(' ');
    if (Asm.empty())
      return Statements;
    ++Statements;
  }
}

unsigned KGPUOpcodeQueries::getRealSize(const MachineInstr &MI) {
  switch (MI.getOpcode()) {
  case TargetOpcode::INLINEASM:
    return countStatements(
        MI.getOperand(InlineAsm::MIOp_AsmString).getSymbolName());
  case IBARY:
  case ICONST:
  case ITEX:
  case ITEXMUL: {
    // The pixel interpolator executes these. They only have an instruction word
    // if they need one for its flags.
    constexpr uint64_t Flags = Mod::Sync | Mod::SyncShort | Mod::JoinPoint;
    // The comparison turns into the size: 1 if one or more of the flags are set, otherwise 0.
    // Setting such a flag therefore makes the instruction grow, and sizes computed earlier become
    // stale.
    return (Base::getModifierVal(MI) & Flags) != 0;
  }
  case PROFILEREGIONSTART:
  case PROFILEREGIONEND:
    return 0;
  default:
    return 1;
  }
}

// The rows are indexed by the value of KGPUInstrClass, so they must stay in the order of that
// enum. The elements are bytes, and a constant above 255 would not compile.
static unsigned getClassLatency(KGPUInstrClass Producer,
                                KGPUInstrClass Consumer) {
  // By class of the producer: cycles to an ALU instruction, and to any other.
  static constexpr uint8_t Cycles[][2] = {
      {1, 1},
      {Latency::ALU, 7},
      {Latency::ALU, 7},
      {Latency::ALU, 7},
      {Latency::EFU, Latency::EFU},
      {Latency::Texture, Latency::Texture},
      {Latency::FarMemory, Latency::FarMemory},
      {100, 100},
      {0, 0},
      {0, 0}};
  if (Consumer == KIC_VECTOR || (Producer == KIC_ALU3 && Consumer == KIC_FLOW))
    return 0;
  // The comparison picks the column: 0 for consumers from KIC_MOV to KIC_ALU3, 1 for the rest. A
  // KIC_ALU2 producer thus takes Latency::ALU cycles to another ALU instruction, but 7 to a
  // texture instruction.
  return Cycles[Producer][Consumer < KIC_MOV || Consumer > KIC_ALU3];
}

bool KGPUOpcodeQueries::isOnlyAddend(const MachineInstr &MI, Register Reg) {
  if (!ALU3InstrInfo::isMADInstruction(MI))
    return false;
  // Looking at the first use is enough. The factors come before the addend, so if Reg is also a
  // factor, that operand is found first and the comparison below fails.
  const auto *First = find_if(MI.uses(), [=](const MachineOperand &MO) {
    return MO.isReg() && MO.getReg() == Reg;
  });
  // ISA operands are numbered with the destinations first, so the addend, source 2, has the number
  // of destinations plus 2. With one destination that is 3.
  return First != MI.operands_end() &&
         Base::getISAOpdForLoc(MI, MI.getOperandNo(First)) ==
             Base::getNumISADstOpds(MI) + 2;
}

unsigned KGPUOpcodeQueries::computeLatency(const MachineInstr *Producer,
                                           const MachineInstr *Consumer,
                                           Register Reg) {
  // A missing producer or consumer means that there is nothing to wait for.
  if (!Producer || !Consumer)
    return 0;
  unsigned Cycles = getClassLatency(Base::getInstrClass(Producer),
                                    Base::getInstrClass(Consumer));
  // The refinements below depend on the register that connects the two instructions, apart from
  // the class latency.
  if (!Reg)
    return Cycles;
  // The steps from here on run in order, and a later one overrides an earlier one. A local load
  // first replaces the latency of its class.
  if (Memory::isLDST(Producer) && Memory::getMemType(Producer) == MEM_LOCAL)
    Cycles = Latency::LocalMemory;
  if (isALU(Producer) && isOnlyAddend(*Consumer, Reg))
    Cycles = 2;
  // Comes after the addend rule, so a write of the address register by a move always ends up with
  // 7 here.
  if (InstrKind(Producer).getClass() == KIC_MOV && Reg == HW_A0)
    Cycles = 7;
  bool IsShorter =
      getTargetFeatureFlag(KF_SHORT_RAYTRACING_LATENCY) &&
      KGPUTargetMachine::get(*Producer->getMF()).CompileOpts.IsRayTracingKernel;
  // Must be last, because it adjusts the final value: 7 becomes 6. Latencies that an earlier step
  // set to another value stay as they are.
  if (IsShorter && isALU(Producer) && (Cycles == 7 || Cycles == Latency::ALU))
    --Cycles;
  return Cycles;
}

//===----------------------------------------------------------------------===//
// Deletion and aliases
//===----------------------------------------------------------------------===//

bool KGPUOpcodeQueries::isSafeToDelete(const MachineInstr &MI,
                                       bool IgnoreKills) {
  const MCInstrDesc &Desc = MI.getDesc();
  // These are never deleted, even if their results are dead. Loads are included.
  if (Desc.isReturn() || Desc.isCall() || Desc.isBarrier() ||
      Desc.isTerminator() || Desc.mayLoad() || Desc.mayStore() ||
      Desc.hasUnmodeledSideEffects() || MI.isInlineAsm() || MI.isDebugInstr() ||
      MI.getOpcode() == PSEUDO_SUBGROUP_WAVESIZE)
    return false;

  uint64_t Word = Base::getModifierVal(MI);
  // The word has to match exactly, because another modifier could make the copy change its value.
  // This returns before the scan of the operands, so dead and kill flags play no part for
  // instructions with Mod::Keep.
  if (Mod::Keep.get(Word))
    return Word == (Mod::Default | Mod::Keep) &&
           InstrKind(MI).is(FMOVrr, HFMOVrr, HIMOVrr, IMOVrr) &&
           MI.getOperand(0).getReg() == MI.getOperand(1).getReg();

  // Relies on the dead and kill flags: a definition that lacks its dead flag counts as live and
  // blocks the deletion. Operands with register 0 are skipped.
  return none_of(MI.operands(), [=](const MachineOperand &MO) {
    if (!MO.isReg() || !MO.getReg())
      return false;
    return MO.isDef() ? !MO.isDead() : !IgnoreKills && MO.isKill();
  });
}

static bool isTextureAliasCandidate(const MachineInstr &MI) {
  const KGPUWorkarounds &Workarounds = getTargetFeatures().getWorkarounds();
  if (TEXInstrInfo::isSAMGPInst(MI) ||
      (TEXInstrInfo::canUseSrc1Mode(MI) && TEXInstrInfo::getSrc1Mode(MI) == 4))
    return false;
  // Under this workaround, a gradient sample is refused if its operands 4 to 19 are all immediates
  // or virtual registers. A single physical register among them makes it a candidate.
  if (!Workarounds.NoAliasOfFreeGradients() ||
      !InstrKind(MI).is(FSAMGQi, FSAMGQr, ISAMGQi, ISAMGQr, USAMGQi, USAMGQr))
    return true;
  // Gradients, coordinates and identifiers.
  return !all_of(makeArrayRef(MI.operands_begin() + 4, 16),
                 [](const MachineOperand &MO) {
                   return MO.isImm() || (MO.isReg() && MO.getReg().isVirtual());
                 });
}

static bool isMemoryAliasCandidate(const MachineInstr &MI) {
  // The compile option turns off aliases for all loads and stores at once, but not for texture
  // instructions.
  return KGPUTargetMachine::get(*MI.getMF()).CompileOpts.EnableLDSTAlias &&
         !LDSTInstrInfo::isRTUInstruction(MI) &&
         !LDSTInstrInfo::isBufferAtomic(MI) && !LDSTInstrInfo::isLdibBlkC(MI) &&
         !LDSTInstrInfo::isLdibBlkL(MI);
}

bool KGPUOpcodeQueries::isAliasCandidate(const MachineInstr &MI) {
  // Texture instructions and memory accesses have separate conditions. Instructions of other
  // classes are never candidates.
  if (isTextureInstruction(MI)
          ? !isTextureAliasCandidate(MI)
          : !Memory::isLDST(MI) || !isMemoryAliasCandidate(MI))
    return false;
  if (!getTargetFeatures().getWorkarounds().NoAliasOfMixedSources())
    return true;
  bool HasFull, HasHalf;
  // With this workaround, sources that mix full and half registers rule out an ALIAS. Reading just
  // one kind, or neither, is fine.
  Operands::hasFullAndHalfSrc(MI, HasFull, HasHalf);
  return !HasFull || !HasHalf;
}
