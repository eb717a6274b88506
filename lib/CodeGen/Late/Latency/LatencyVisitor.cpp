//===- LatencyVisitor.cpp - Compute the wait of each instruction ----------===//

#include "CodeGen/Late/Latency/LatencyVisitor.h"
#include "Chip/TargetFeatures.h"
#include "CodeGen/Late/Nops.h"
#include "CodeGen/Target/InlineAssembly.h"
#include "CodeGen/Target/Instr/InstrPredicates.h"
#include "CodeGen/Target/KGPUTargetMachine.h"
#include "IR/KernelQueries.h"
#include "Support/Recovery.h"

using namespace llvm;
using namespace llvm::KGPU;

using Need = LatencyDepRequirements;

// After so many cycles, including the one of the call or return, no earlier ALU
// result is pending.
static constexpr unsigned CallBoundaryCycles = 6;

//===----------------------------------------------------------------------===//
// Fixed waits
//===----------------------------------------------------------------------===//

/// Whether the waves of the previous shader, whose accesses may be pending,
/// continue with this one.
static bool followsOtherShader(const ProgramKind &Program) {
  return Program.Shader == Shader_Geometry || Program.isHull();
}

/// Returns the wait for all accesses that may be pending when a function
/// starts.
Need LatencyVisitor::getEntryNeeds(const MachineBasicBlock &Entry) const {
  const Function &F = Entry.getParent()->getFunction();
  if (isEntryFunction(F) && !followsOtherShader(TM.CompileOpts.Program))
    return {0, uint8_t(isOpenclKernelFunction(F) ? Need::Long : Need::NoSync)};
  // Callers that know the first accesses of this function insert the cycles themselves, in
  // getCalleeNeeds. An empty entry block has none to show them, so it waits for the full 5 cycles;
  // the call accounts for the sixth.
  return {uint8_t(IsKnown && !Entry.empty() ? 0 : CallBoundaryCycles - 1),
          Need::Both};
}

void LatencyVisitor::waitAtFunctionEntry(MachineBasicBlock &MBB) {
  Need Needs = getEntryNeeds(MBB);
  FirstAccesses.clear();
  // Without known callers, Age keeps the value from visitBlock, which is past the window, so no
  // first accesses are collected.
  if (IsKnown)
    Age = Needs.Nops;
  if (!Needs)
    return;
  // Pixel interpolator instructions can't carry waits, as visitInstr asserts, so the wait goes to
  // the first instruction after them.
  auto First = find_if(MBB, [](const MachineInstr &MI) {
    return !InstrInfo::isPixelInterpolatorInstr(MI) && !MI.isDebugInstr();
  });
  // The entry block of a function that begins with a switch may be empty.
  if (First == MBB.end())
    First = insertNop(MBB, First, DebugLoc(), /*Repeat=*/0, 1).getIterator();
  if (First->getOpcode() == SHPS)
    Needs.Nops = 0;
  Deps.push_back({&*First, /*IsAfter=*/false, Needs});
  // The checks of the first instruction then see this wait as done and don't request it again.
  State.recordSyncs(Needs.Syncs);
  State.advance(Needs.Nops);
}

// Returns the waits that follow from the opcode or the place of an instruction, whatever registers
// it uses.
Need LatencyVisitor::getFixedNeeds(const MachineInstr &MI,
                                   bool IsInPreamble) const {
  switch (MI.getOpcode()) {
  case SHPE:
  case BAR:
  case BARg:
  case BARl:
    return {0, Need::Both};
  case RETn:
    // The counterpart of the function entry: a known caller continues with the accesses pending at
    // the return, while an unknown one can't see them, so they have to finish here.
    return {uint8_t(IsKnown ? 0 : CallBoundaryCycles - 1), Need::Both};
  case UNLOCK:
    if (TM.Preambles.FakePreambleBlocks.count(MI.getParent()))
      return {0, Need::Short};
    break;
  case NOP:
    if (TM.CompileOpts.EncodingLatencyFlag &&
        Mod::EndOfShader.get(KGPUInstrInfo::getModifierVal(MI)))
      return {0, Need::Short};
    break;
  }
  if (IsInPreamble && KGPUInstrInfo::isEFU(MI) &&
      getTargetFeatures().Workarounds.PreambleEfuWait())
    return {0, Need::Short};
  return {};
}

//===----------------------------------------------------------------------===//
// Visiting blocks
//===----------------------------------------------------------------------===//

LatencyVisitor::LatencyVisitor(const MachineFunction &MF,
                               LatencyHandlerState &State, CallTimings &Calls,
                               bool IsKnown)
    : TM(KGPUTargetMachine::get(MF)), State(State), Calls(Calls),
      IsKnown(IsKnown), Instrs(MF.getNumBlockIDs()) {}

std::vector<LatencyHandlerFullDep>
LatencyVisitor::visitBlock(MachineBasicBlock &MBB, bool IsInPreamble) {
  Deps.clear();
  // Marks the window for first accesses as over. Only waitAtFunctionEntry opens it again, for the
  // entry block.
  Age = CallBoundaryCycles;
  if (&MBB == &MBB.getParent()->front())
    waitAtFunctionEntry(MBB);
  // The descriptions are kept by block number for later visits. This has to come after
  // waitAtFunctionEntry, which may insert a NOP that needs a description too.
  std::vector<LatencyInstr> &Known = Instrs[MBB.getNumber()];
  if (Known.empty()) {
    Known.reserve(MBB.size());
    // Only early preambles run on the scalar unit.
    for (MachineInstr &MI : MBB)
      if (!MI.isDebugInstr() && !hasManualWaits(MI))
        Known.emplace_back(MI, IsInPreamble && TM.hasEarlyPreamble());
  }
  for (const LatencyInstr &Instr : Known)
    visitInstr(Instr, IsInPreamble);
  // Deps is a member, so it would be copied without the explicit move. The next visit clears it
  // first.
  return std::move(Deps);
}

/// Returns the NOPs that a call needs for the first accesses of its callee. The
/// callee waits for sync flags itself.
Need LatencyVisitor::getCalleeNeeds(const CallTiming &Callee) {
  Need Needs;
  // Works on a copy, since the offset changes: an access 2 cycles into the callee is 3 cycles
  // after the issue of the call. The check also records sync flags as set; that holds although
  // they are dropped below, since the callee waits for both at its entry.
  for (LatencyAccess Access : Callee.FirstAccesses) {
    ++Access.Offset; // The call takes a cycle.
    Needs |= State.check(Access);
  }
  Needs.Syncs = Need::NoSync;
  return Needs;
}

/// Callers only know the accesses up to the first call, or to the end of the
/// entry block. Returns the NOPs that have to be there for accesses after it.
unsigned
LatencyVisitor::getNopsAfterFirstAccesses(const MachineInstr &MI) const {
  // Accesses after this point aren't in the list, so they have to fall outside the window. At an
  // age of 2, a call needs 5 - 2 = 3 NOPs, and its own cycle completes the 6.
  return Age < CallBoundaryCycles - 1 &&
                 (MI.isCall() || &MI == &MI.getParent()->back())
             ? CallBoundaryCycles - 1 - Age
             : 0;
}

void LatencyVisitor::recordFirstAccesses(const LatencyInstr &Instr,
                                         unsigned Nops) {
  // The NOPs run before the instruction, so they count towards its offsets, while its own cycles
  // only count for the next one. At an age of 2, an access with offset 1 is 3 cycles into the
  // function.
  Age += Nops;
  if (Age < CallBoundaryCycles)
    for (LatencyAccess Access : Instr.accesses())
      if (Access.Reg.isSimpleReg() && !Access.Reg.isConst()) {
        Access.Offset += Age;
        FirstAccesses.push_back(Access);
      }
  Age += Instr.cycles();
}

// Computes the wait before one instruction, then moves the state past it. All checks come before
// any access is recorded; otherwise an instruction would wait for its own results.
void LatencyVisitor::visitInstr(const LatencyInstr &Instr, bool IsInPreamble) {
  MachineInstr &MI = Instr.getInstr();
  KCLC_ASSERT((!FLOWInstrInfo::isBranch(MI) || &MI == &MI.getParent()->back() ||
               MI.getOpcode() == SHPS) &&
              "latency cannot handle branches not at end of BB");
  State.startInstr();
  // The instruction may already have sync flags.
  uint64_t Word = KGPUInstrInfo::getModifierVal(MI);
  // Has to precede the checks, since the wait after a write may be longer once lanes have
  // reconverged.
  if (Mod::JoinPoint.get(Word))
    State.recordJoinPoint();
  State.recordSyncs((Mod::SyncShort.get(Word) ? Need::Short : Need::NoSync) |
                    (Mod::Sync.get(Word) ? Need::Long : Need::NoSync));

  Need Needs = getFixedNeeds(MI, IsInPreamble);
  for (const LatencyAccess &Access : Instr.accesses())
    Needs |= State.check(Access);
  const CallTiming *Callee = Calls.find(MI);
  if (Callee)
    Needs |= getCalleeNeeds(*Callee);
  // Both waits run at the same time, so the longer one is enough.
  Needs.Nops = std::max<unsigned>(Needs.Nops, getNopsAfterFirstAccesses(MI));
  if (Needs) {
    KCLC_ASSERT(!InstrInfo::isPixelInterpolatorInstr(MI) &&
                "cannot attach nops/syncs to a pixel interpolator instr");
    Deps.push_back({&MI, /*IsAfter=*/false, Needs});
  }

  // The checks have recorded their own flags, but not those from getFixedNeeds.
  State.recordSyncs(Needs.Syncs);
  State.advance(Needs.Nops + Instr.cycles());
  // record() expects the clock to be past the instruction. Units that run beside the ALU have 0
  // cycles, but count as 1 here, so that an offset of 1 still passes its assertion.
  for (const LatencyAccess &Access : Instr.accesses())
    State.record(Access, std::max(Instr.cycles(), 1u));
  // Comes after the clock has passed the call, since the accesses of the callee are placed
  // relative to the current clock.
  if (Callee)
    State.returnFrom(Callee->AtReturn);
  recordFirstAccesses(Instr, Needs.Nops);
  State.finishInstr();
  // finishInstr has raised the slot, so this flag also covers the accesses of the instruction
  // itself.
  if (Mod::SyncAfter.get(Word)) {
    State.recordSyncs(Need::Long);
    Deps.push_back({&MI, /*IsAfter=*/true, {0, Need::Long}});
  }
}

//===----------------------------------------------------------------------===//
// Attaching waits
//===----------------------------------------------------------------------===//

static uint8_t getEncodableSyncs(const MachineInstr &MI) {
  // Returns the sync flags that the instruction can carry itself. attachLatency has to put the
  // others on a NOP before it.
  if (!KGPUInstrInfo::hasModifierVal(MI))
    return Need::NoSync;
  switch (MI.getOpcode()) {
  case PREDT:
  case PREDF:
    return KGPUTargetMachine::get(*MI.getMF()).CompileOpts.JoinPointFlag
               ? Need::NoSync
               : Need::Both;
  default:
    return KGPUInstrInfo::isTextureInstruction(MI) || KGPUInstrInfo::isLDST(MI)
               ? Need::Long
               : Need::Both;
  }
}

static uint64_t getSyncBits(uint8_t Syncs) {
  uint64_t Word = 0;
  Mod::SyncShort.set(Word, bool(Syncs & Need::Short));
  Mod::Sync.set(Word, bool(Syncs & Need::Long));
  return Word;
}

static void addSyncs(MachineInstr &MI, uint8_t Syncs) {
  if (Syncs)
    KGPUInstrInfo::setModifierVal(MI, KGPUInstrInfo::getModifierVal(MI) |
                                          getSyncBits(Syncs));
}

/// Encodes idle cycles after \p MI, if that is possible.
static bool addIdleCycles(MachineInstr &MI, unsigned Nops) {
  if (MI.getOpcode() == NOP) {
    MachineOperand &Repeat = MI.getOperand(0);
    // Refuses instead of splitting the wait; the instruction stays unchanged and the caller
    // inserts another NOP for all the cycles.
    if (Repeat.getImm() + Nops >= Need::MAX_CYCLE_LATENCY)
      return false;
    Repeat.setImm(Repeat.getImm() + Nops);
    return true;
  }
  KGPUInstrClass Class = KGPUInstrInfo::getInstrClass(MI);
  if ((Class != KIC_ALU2 && Class != KIC_ALU3) ||
      KGPUInstrInfo::isInterpolationInstr(MI) ||
      KGPUInstrInfo::getDestRptVal(MI) ||
      KGPUInstrInfo::isRelAddrInstruction(MI))
    return false;
  uint64_t Word = KGPUInstrInfo::getModifierVal(MI);
  // Adds to the idle cycles that are already encoded, and gives up without a change if the field
  // can't hold the sum.
  unsigned Sum = Mod::Nop.get(Word) + Nops;
  if (Sum > Mod::Nop.max())
    return false;
  Mod::Nop.set(Word, Sum);
  KGPUInstrInfo::setModifierVal(MI, Word);
  return true;
}

// Puts a wait where it costs least: sync flags on the following instruction or on a NOP before it,
// and idle cycles on the previous instruction. Only what remains gets a new NOP.
void KGPU::attachLatency(const LatencyHandlerFullDep &Dep) {
  MachineBasicBlock &MBB = *Dep.Use->getParent();
  MachineBasicBlock::iterator Next = Dep.Use;
  if (Dep.IsAfter)
    ++Next;
  MachineInstr *Previous = Next == MBB.begin() ? nullptr : &*std::prev(Next);

  Need Needs = Dep.Needs;
  // A wait after the last instruction of a block has no following instruction to carry its flags.
  if (Next != MBB.end()) {
    uint8_t Encodable = Needs.Syncs & getEncodableSyncs(*Next);
    addSyncs(*Next, Encodable);
    Needs.Syncs &= ~Encodable;
  }
  if (Needs.Syncs && Previous && Previous->getOpcode() == NOP) {
    addSyncs(*Previous, Needs.Syncs);
    Needs.Syncs = Need::NoSync;
  }
  // If flags remain, a new NOP is needed anyway and takes the cycles as well, so the previous
  // instruction is only tried without them.
  if (!Needs ||
      (!Needs.Syncs && Previous && addIdleCycles(*Previous, Needs.Nops)))
    return;

  // A NOP idles for one cycle more than its repeat count: 4 cycles need a count of 3. A wait for
  // flags alone gets a count of 0.
  MachineInstr &Nop = insertNop(MBB, Next, Dep.Use->getDebugLoc(),
                                std::max<unsigned>(Needs.Nops, 1) - 1,
                                1 | getSyncBits(Needs.Syncs));
  // The NOP now comes first, so it takes over the join point from the instruction after it.
  if (Next != MBB.end())
    moveJoinPoint(*Next, Nop);
}
