//===- RegisterAllowance.cpp - Registers that schedulers may use ----------===//

#include "CodeGen/Schedule/RegisterAllowance.h"
#include "Chip/Occupancy.h"
#include "CodeGen/Target/KGPUMachineFunctionInfo.h"
#include "CodeGen/Target/KGPUTargetMachine.h"
#include "CodeGen/Target/Registers/RegisterBudget.h"
#include "llvm/CodeGen/LiveIntervals.h"

using namespace llvm;
using namespace llvm::KGPU;

/// More waves than these have next to nothing left to hide, even where memory
/// is 160 cycles away.
static constexpr unsigned EnoughWaves = 8;

/// What arguments and gaps between vectors take in the end, at least and at
/// most.
static constexpr unsigned LeastWaste = 2, MostWaste = 6;

namespace {

/// Where the number of live registers changes.
class LiveCount {
public:
  /// Places are distances from some slot of the function.
  void add(unsigned Start, unsigned End) {
    Changes.push_back(2 * Start + 1);
    Changes.push_back(2 * End);
  }
  unsigned getMost();
  /// Spares the sorting where there are few at all.
  bool isWithin(unsigned Limit) {
    return Changes.size() / 2 <= Limit || getMost() <= Limit;
  }

private:
  /// Starts are odd, so that ends at the same place sort before them.
  SmallVector<unsigned, 256> Changes;
};

struct LiveCounts {
  LiveCount Full, Half;

  LiveCounts(const MachineFunction &MF, const LiveIntervals &Intervals,
             SlotIndex Begin, SlotIndex End);
};

} // namespace

unsigned LiveCount::getMost() {
  // Without the comparison, it calls the C library's sort, which is slow.
  llvm::sort(Changes, std::less<unsigned>());
  int Live = 0, Most = 0;
  for (unsigned Change : Changes)
    Most = std::max(Most, Live += Change % 2 ? 1 : -1);
  return Most;
}

LiveCounts::LiveCounts(const MachineFunction &MF,
                       const LiveIntervals &Intervals, SlotIndex Begin,
                       SlotIndex End) {
  const MachineRegisterInfo &MRI = MF.getRegInfo();
  for (unsigned I = 0, E = MRI.getNumVirtRegs(); I < E; ++I) {
    const Register Reg = Register::index2VirtReg(I);
    if (!Intervals.hasInterval(Reg))
      continue;
    const LiveInterval &Interval = Intervals.getInterval(Reg);
    if (Interval.empty() || Interval.endIndex() <= Begin ||
        End <= Interval.beginIndex())
      continue;
    const TargetRegisterClass *RC = MRI.getRegClass(Reg);
    if (!KGPURegisterInfo::isTempRegisterClass(RC))
      continue;
    LiveCount &Of =
        KGPURegisterInfo::isFullPrecisionRegisterClass(RC) ? Full : Half;
    for (auto S = Interval.find(Begin); S != Interval.end() && S->start < End;
         ++S)
      Of.add(std::max(Begin.distance(S->start), 0), Begin.distance(S->end));
  }
}

RegisterPressure KGPU::getPressure(const MachineFunction &MF,
                                   const LiveIntervals &Intervals) {
  SlotIndexes &Slots = *Intervals.getSlotIndexes();
  LiveCounts Counts(MF, Intervals, Slots.getZeroIndex(), Slots.getLastIndex());
  return {Counts.Full.getMost(), Counts.Half.getMost()};
}

bool KGPU::fits(const MachineFunction &MF, const LiveIntervals &Intervals,
                SlotIndex Begin, SlotIndex End, RegisterPressure Allowance) {
  LiveCounts Counts(MF, Intervals, Begin, End);
  return Counts.Full.isWithin(Allowance.Full) &&
         Counts.Half.isWithin(Allowance.Half);
}

/// The most vec4 registers that leave as many waves as \p Quads do, or enough;
/// half of those with \p HalvesWaves.
static unsigned getAllowedQuads(unsigned Quads, bool HalvesWaves) {
  const unsigned Waves =
      std::min(getNumWaves(Quads, Wavesize_Single), EnoughWaves) /
      (HalvesWaves ? 2 : 1);
  while (Quads < MaxQuads && getNumWaves(Quads + 1, Wavesize_Single) >= Waves)
    ++Quads;
  return Quads;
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
  const unsigned Wanted = Used + MostWaste, Own = getOwnRegisters(MF);
  if (Wanted <= 4 * Own)
    Quads = std::min(Quads, Own);
  const unsigned Spare = std::max(4 * Quads, Wanted) - Wanted;
  return {Now.Full + Spare, Now.Half + 2 * Spare};
}
