//===- RegisterAllowance.cpp - Registers that schedulers may use ----------===//

#include "CodeGen/Schedule/RegisterAllowance.h"
#include "CodeGen/State/Occupancy.h"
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

RegisterPressure KGPU::getPressure(const MachineFunction &MF,
                                   const LiveIntervals &Intervals,
                                   SlotIndex Begin, SlotIndex End) {
  const MachineRegisterInfo &MRI = MF.getRegInfo();
  // Where the number of live registers changes, for half and full ones. Ends
  // sort before starts at the same place.
  SmallVector<std::pair<SlotIndex, int>, 128> Changes[2];
  for (unsigned I = 0, E = MRI.getNumVirtRegs(); I < E; ++I) {
    const Register Reg = Register::index2VirtReg(I);
    if (!Intervals.hasInterval(Reg))
      continue;
    const TargetRegisterClass *RC = MRI.getRegClass(Reg);
    if (!KGPURegisterInfo::isTempRegisterClass(RC))
      continue;
    auto &Of = Changes[KGPURegisterInfo::isFullPrecisionRegisterClass(RC)];
    const LiveInterval &Interval = Intervals.getInterval(Reg);
    for (auto S = Interval.find(Begin); S != Interval.end() && S->start < End;
         ++S) {
      Of.push_back({std::max(S->start, Begin), 1});
      Of.push_back({S->end, -1});
    }
  }
  auto GetMost = [](MutableArrayRef<std::pair<SlotIndex, int>> Changes) {
    llvm::sort(Changes);
    int Live = 0, Most = 0;
    for (const auto &Change : Changes)
      Most = std::max(Most, Live += Change.second);
    return unsigned(Most);
  };
  return {GetMost(Changes[1]), GetMost(Changes[0])};
}

/// The most vec4 registers that leave as many waves as \p Quads do, or enough.
static unsigned getAllowedQuads(unsigned Quads) {
  const unsigned Waves =
      std::min(getNumWaves(Quads, Wavesize_Single), EnoughWaves);
  while (Quads < MaxQuads && getNumWaves(Quads + 1, Wavesize_Single) >= Waves)
    ++Quads;
  return Quads;
}

RegisterPressure KGPU::getAllowance(const MachineFunction &MF,
                                    RegisterPressure Now) {
  const KGPUTargetMachine &TM = KGPUTargetMachine::get(MF);
  const unsigned Halves = (Now.Half + 1) / 2,
                 Used = TM.getRegFileMode() == RegFile_SinglePool
                            ? Now.Full + Halves
                            : std::max(Now.Full, Halves);
  unsigned Quads = getAllowedQuads(divideCeil(Used + LeastWaste, 4));
  unsigned Budget = TM.CompileOpts.RegisterFootprint;
  setRegBudget(MF, Budget);
  if (Budget)
    Quads = std::min(Quads, Budget);
  const unsigned Wanted = Used + MostWaste,
                 Spare = std::max(4 * Quads, Wanted) - Wanted;
  return {Now.Full + Spare, Now.Half + 2 * Spare};
}
