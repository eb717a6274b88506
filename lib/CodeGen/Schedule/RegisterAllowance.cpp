//===- RegisterAllowance.cpp - Register pressure limits for schedulers ----===//

#include "CodeGen/Schedule/RegisterAllowance.h"
#include "Chip/Occupancy.h"
#include "Chip/TargetFeatures.h"
#include "CodeGen/Target/KGPUMachineFunctionInfo.h"
#include "CodeGen/Target/KGPUTargetMachine.h"
#include "CodeGen/Target/Registers/RegisterBudget.h"
#include "llvm/CodeGen/LiveIntervals.h"

using namespace llvm;
using namespace llvm::KGPU;

/// Registers that the allocators need for arguments and gaps between tuples,
/// in addition to the live ones.
static constexpr unsigned MinOverhead = 2, MaxOverhead = 6;

/// Calls \p Report for the live segments of \p Reg between \p Begin and \p End,
/// if it is a general register.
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

/// The slots of an instruction. The rest of InstrDist is a gap for new ones.
static constexpr unsigned SlotsPerIndex = SlotIndex::InstrDist / 4;

RegisterPressures::RegisterPressures(const MachineFunction &MF,
                                     const LiveIntervals &Intervals) {
  const MachineRegisterInfo &MRI = MF.getRegInfo();
  SlotIndexes &Slots = *Intervals.getSlotIndexes();
  const SlotIndex Begin = Slots.getZeroIndex(), End = Slots.getLastIndex();
  /// The change of the pressure in each slot. An array, since sorting the ends
  /// of thousands of live ranges through thousands of blocks would take long.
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
  RegisterPressure Live = {0, 0}, Last = Live;
  for (SlotIndex I = Begin;; I = I.getNextIndex()) {
    const Change *Next = &Changes[Begin.distance(I)];
    for (unsigned Slot = 0; Slot < SlotsPerIndex; ++Slot, ++Next) {
      Live.Full += Next->Full;
      Live.Half += Next->Half;
      Max = {std::max(Max.Full, Live.Full), std::max(Max.Half, Live.Half)};
      // The first slot of an instruction has the pressure before it.
      const bool IsInstr =
          !Slot && (I == End || Slots.getInstructionFromIndex(I));
      if (IsInstr && (Last.Full != Live.Full || Last.Half != Live.Half)) {
        Spans.push_back({I, Live});
        Last = Live;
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
/// The slots of a region in which live ranges start and end.
class LiveRangeEnds {
public:
  void addStart(unsigned Slot) { Keys.push_back(2 * Slot + 1); }
  void addEnd(unsigned Slot) { Keys.push_back(2 * Slot); }
  void add(const LiveRangeEnds &Other) { Keys.append(Other.Keys); }
  bool fits(unsigned LiveIns, unsigned Allowed);

private:
  /// Starts are odd, so that ends in the same slot sort before them.
  SmallVector<unsigned, 256> Keys;
};
} // namespace

bool LiveRangeEnds::fits(unsigned LiveIns, unsigned Allowed) {
  // Usually there are so few live ranges that sorting isn't necessary.
  if (LiveIns + Keys.size() / 2 <= Allowed)
    return true;
  // Without a comparator, llvm::sort calls qsort, which is slow.
  llvm::sort(Keys, std::less<unsigned>());
  int Live = LiveIns;
  return LiveIns <= Allowed && all_of(Keys, [&](unsigned Key) {
           return (Live += Key % 2 ? 1 : -1) <= int(Allowed);
         });
}

bool KGPU::fits(MachineBasicBlock::const_iterator First,
                MachineBasicBlock::const_iterator Last,
                const LiveIntervals &Intervals, RegisterPressure LiveIns,
                RegisterAllowance Allowance) {
  const MachineRegisterInfo &MRI = First->getMF()->getRegInfo();
  const SlotIndex Begin = Intervals.getInstructionIndex(*First),
                  End = Intervals.getInstructionIndex(*Last).getDeadSlot();
  // Registers without operands in the region don't change the pressure: they
  // are live throughout, or not at all.
  LiveRangeEnds Full, Half;
  const auto Add = [&](const LiveRange::Segment &S, bool IsFull) {
    LiveRangeEnds &Ends = IsFull ? Full : Half;
    if (S.start > Begin)
      Ends.addStart(Begin.distance(S.start));
    Ends.addEnd(Begin.distance(S.end));
  };
  SmallDenseSet<Register, 64> Seen;
  for (const MachineInstr &MI : make_range(First, std::next(Last)))
    for (const MachineOperand &MO : MI.operands())
      if (MO.isReg() && MO.getReg().isVirtual() && !MI.isDebugInstr() &&
          Seen.insert(MO.getReg()).second)
        forEachSegment(MO.getReg(), MRI, Intervals, Begin, End, Add);
  if (!Full.fits(LiveIns.Full, Allowance.Full))
    return false;
  if (Half.fits(LiveIns.Half, Allowance.Half))
    return true;
  Half.add(Full);
  Half.add(Full);
  return Half.fits(2 * LiveIns.Full + LiveIns.Half, Allowance.Shared);
}

/// Returns the number of single waves that the largest work-group has.
static unsigned getWavesOfLargestGroup() {
  return divideCeil(getTargetFeatureValue(KV_MAX_WORK_GROUP_SIZE),
                    getNumFibersInWave(Wavesize_Single));
}

/// The largest footprint, in vec4 registers, that preserves the occupancy of
/// \p Quads as far as \p Kept requires.
static unsigned getAllowedQuads(unsigned Quads, KeptWaves Kept) {
  const unsigned Enough = Kept == KeptWaves::LargestGroup
                              ? getWavesOfLargestGroup()
                              : EnoughWaves,
                 Waves = std::min(getNumWaves(Quads, Wavesize_Single), Enough);
  return std::max(
      Quads, getMaxQuadsForWaves(Kept == KeptWaves::Half ? Waves / 2 : Waves));
}

RegisterAllowance KGPU::getAllowance(const MachineFunction &MF,
                                     RegisterPressure Current, KeptWaves Kept) {
  if (MF.getInfo<KGPUMachineFunctionInfo>()->HasReducedPressure)
    return {Current, 0};
  const KGPUTargetMachine &TM = KGPUTargetMachine::get(MF);
  const unsigned Halves = (Current.Half + 1) / 2,
                 Used = TM.getRegFileMode() == RegFile_SinglePool
                            ? Current.Full + Halves
                            : std::max(Current.Full, Halves);
  unsigned Quads = TM.CompileOpts.RegisterFootprintHint;
  if (!Quads)
    Quads = getAllowedQuads(divideCeil(Used + MinOverhead, 4), Kept);
  unsigned Budget = TM.CompileOpts.RegisterFootprint;
  setRegBudget(MF, Budget);
  if (Budget)
    Quads = std::min(Quads, Budget);
  const unsigned Needed = Used + MaxOverhead,
                 Unshared = TM.CompileOpts.Program.isDX11()
                                ? getMaxQuadsWithoutReuse(MF)
                                : 0;
  if (Needed <= 4 * Unshared)
    Quads = std::min(Quads, Unshared);
  const unsigned Spare = std::max(4 * Quads, Needed) - Needed;
  return {{Current.Full + Spare, Current.Half + 2 * Spare},
          TM.CompileOpts.Program.isKernel()
              ? std::min(2 * (Current.Full + Spare) + Current.Half, 8 * Quads)
              : 0};
}
