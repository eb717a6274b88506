//===- RegisterAllowance.cpp - Registers that schedulers may use ----------===//

#include "CodeGen/Schedule/RegisterAllowance.h"
#include "Chip/Occupancy.h"
#include "CodeGen/Target/KGPUMachineFunctionInfo.h"
#include "CodeGen/Target/KGPUTargetMachine.h"
#include "CodeGen/Target/Registers/RegisterBudget.h"
#include "llvm/CodeGen/LiveIntervals.h"

using namespace llvm;
using namespace llvm::KGPU;

/// What arguments and gaps between vectors take in the end, at least and at
/// most.
static constexpr unsigned LeastWaste = 2, MostWaste = 6;

/// Calls \p Report for the pieces of a register's life between two places, if
/// the allocator has to find room for it.
template <typename Function>
static void forEachSegment(Register Reg, const MachineRegisterInfo &MRI,
                           const LiveIntervals &Intervals, SlotIndex Begin,
                           SlotIndex End, Function Report) {
  const TargetRegisterClass *RC = MRI.getRegClass(Reg);
  if (!KGPURegisterInfo::isTempRegisterClass(RC) || !Intervals.hasInterval(Reg))
    return;
  const bool IsFull = KGPURegisterInfo::isFullPrecisionRegisterClass(RC);
  const LiveInterval &Interval = Intervals.getInterval(Reg);
  for (auto S = Interval.find(Begin); S != Interval.end() && S->start < End;
       ++S)
    Report(*S, IsFull);
}

/// Between these, there are gaps for new instructions.
static constexpr unsigned SlotsPerIndex = SlotIndex::InstrDist / 4;

RegisterPressures::RegisterPressures(const MachineFunction &MF,
                                     const LiveIntervals &Intervals) {
  const MachineRegisterInfo &MRI = MF.getRegInfo();
  SlotIndexes &Slots = *Intervals.getSlotIndexes();
  const SlotIndex Begin = Slots.getZeroIndex(), End = Slots.getLastIndex();
  /// By how much the numbers change in each slot. Thousands of values that live
  /// through thousands of blocks would take long to sort.
  struct Change {
    int Full, Half;
  };
  std::vector<Change> Changes(Begin.distance(End) + SlotIndex::InstrDist);
  for (unsigned I = 0, E = MRI.getNumVirtRegs(); I < E; ++I)
    forEachSegment(Register::index2VirtReg(I), MRI, Intervals, Begin, End,
                   [&](const LiveRange::Segment &S, bool IsFull) {
                     const auto Of = IsFull ? &Change::Full : &Change::Half;
                     ++(Changes[Begin.distance(S.start)].*Of);
                     --(Changes[Begin.distance(S.end)].*Of);
                   });
  RegisterPressure Live = {0, 0}, Before = Live;
  for (SlotIndex I = Begin;; I = I.getNextIndex()) {
    const Change *Next = &Changes[Begin.distance(I)];
    for (unsigned Slot = 0; Slot < SlotsPerIndex; ++Slot, ++Next) {
      Live.Full += Next->Full;
      Live.Half += Next->Half;
      Most = {std::max(Most.Full, Live.Full), std::max(Most.Half, Live.Half)};
      // What is live in front of an instruction.
      const bool IsPlace =
          !Slot && (I == End || Slots.getInstructionFromIndex(I));
      if (IsPlace && (Before.Full != Live.Full || Before.Half != Live.Half)) {
        Spans.push_back({I, Live});
        Before = Live;
      }
    }
    if (I == End)
      return;
  }
}

RegisterPressure RegisterPressures::getLive(SlotIndex Instruction) const {
  const auto Next = partition_point(
      Spans, [=](const Span &S) { return S.Start <= Instruction; });
  return Next == Spans.begin() ? RegisterPressure{0, 0} : std::prev(Next)->Live;
}

namespace {
/// The places where the number of live registers changes, as distances.
class Changes {
public:
  void start(unsigned Place) { Keys.push_back(2 * Place + 1); }
  void end(unsigned Place) { Keys.push_back(2 * Place); }
  bool staysWithin(unsigned Before, unsigned Allowed);

private:
  /// Starts are odd, so that ends at the same place sort before them.
  SmallVector<unsigned, 256> Keys;
};
} // namespace

bool Changes::staysWithin(unsigned Before, unsigned Allowed) {
  // Spares the sorting where there are few at all.
  if (Before + Keys.size() / 2 <= Allowed)
    return true;
  // Without the comparison, it calls the C library's sort, which is slow.
  llvm::sort(Keys, std::less<unsigned>());
  int Live = Before;
  return Before <= Allowed && all_of(Keys, [&](unsigned Key) {
           return (Live += Key % 2 ? 1 : -1) <= int(Allowed);
         });
}

bool KGPU::fits(MachineBasicBlock::const_iterator First,
                MachineBasicBlock::const_iterator Last,
                const LiveIntervals &Intervals, RegisterPressure Before,
                RegisterPressure Allowance) {
  const MachineRegisterInfo &MRI = First->getMF()->getRegInfo();
  const SlotIndex Begin = Intervals.getInstructionIndex(*First),
                  End = Intervals.getInstructionIndex(*Last).getDeadSlot();
  // What the region doesn't mention lives behind it if it does in front.
  Changes Full, Half;
  const auto Add = [&](const LiveRange::Segment &S, bool IsFull) {
    Changes &Of = IsFull ? Full : Half;
    if (S.start > Begin)
      Of.start(Begin.distance(S.start));
    Of.end(Begin.distance(S.end));
  };
  SmallDenseSet<Register, 64> Seen;
  for (const MachineInstr &MI : make_range(First, std::next(Last)))
    for (const MachineOperand &MO : MI.operands())
      if (MO.isReg() && MO.getReg().isVirtual() && !MI.isDebugInstr() &&
          Seen.insert(MO.getReg()).second)
        forEachSegment(MO.getReg(), MRI, Intervals, Begin, End, Add);
  return Full.staysWithin(Before.Full, Allowance.Full) &&
         Half.staysWithin(Before.Half, Allowance.Half);
}

/// The most vec4 registers that leave as many waves as \p Quads do, or enough;
/// half of those with \p HalvesWaves.
static unsigned getAllowedQuads(unsigned Quads, bool HalvesWaves) {
  const unsigned Waves =
      std::min(getNumWaves(Quads, Wavesize_Single), EnoughWaves) /
      (HalvesWaves ? 2 : 1);
  return std::max(Quads, getMostQuads(Waves));
}

RegisterPressure KGPU::getAllowance(const MachineFunction &MF,
                                    RegisterPressure Now, bool HalvesWaves) {
  if (MF.getInfo<KGPUMachineFunctionInfo>()->KeepsPressure)
    return Now;
  const KGPUTargetMachine &TM = KGPUTargetMachine::get(MF);
  const unsigned Halves = (Now.Half + 1) / 2,
                 Used = TM.getRegFileMode() == RegFile_SinglePool
                            ? Now.Full + Halves
                            : std::max(Now.Full, Halves);
  unsigned Quads = TM.CompileOpts.RegisterFootprintHint;
  if (!Quads)
    Quads = getAllowedQuads(divideCeil(Used + LeastWaste, 4), HalvesWaves);
  unsigned Budget = TM.CompileOpts.RegisterFootprint;
  setRegBudget(MF, Budget);
  if (Budget)
    Quads = std::min(Quads, Budget);
  const unsigned Wanted = Used + MostWaste,
                 Own =
                     TM.CompileOpts.Program.isDX11() ? getOwnRegisters(MF) : 0;
  if (Wanted <= 4 * Own)
    Quads = std::min(Quads, Own);
  const unsigned Spare = std::max(4 * Quads, Wanted) - Wanted;
  return {Now.Full + Spare, Now.Half + 2 * Spare};
}
