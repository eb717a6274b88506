//===- BusyCycles.cpp - How long a block keeps other waves waiting --------===//

#include "CodeGen/Schedule/BusyCycles.h"
#include "CodeGen/Schedule/IssueDistance.h"
#include "CodeGen/Schedule/WaveClock.h"
#include "llvm/ADT/DenseMap.h"
#include "llvm/CodeGen/MachineFunction.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"

using namespace llvm;
using namespace llvm::KGPU;

namespace {

/// What lies between two waits for slow units.
struct Phase {
  unsigned Work = 0;   ///< Instructions.
  unsigned Length = 0; ///< Until the last of them can issue.
};

/// The earliest place of an instruction.
struct Place {
  unsigned Phase = 0, Start = 0;

  bool operator<(const Place &Other) const {
    return std::tie(Phase, Start) < std::tie(Other.Phase, Other.Start);
  }
};

class PhaseCounter {
public:
  void add(const MachineInstr &MI);
  unsigned getBusyCycles() const;

private:
  Place getPlace(const MachineInstr &MI) const;

  SmallVector<Phase, 8> Phases;
  DenseMap<const MachineInstr *, Place> Places;
};

} // namespace

Place PhaseCounter::getPlace(const MachineInstr &MI) const {
  if (getIssueUnit(MI) == IssueUnit::Sync)
    return {unsigned(Phases.size()), 0};
  const MachineRegisterInfo &MRI = MI.getMF()->getRegInfo();
  Place Result;
  for (const MachineOperand &Use : MI.uses()) {
    if (!Use.isReg() || !Use.getReg().isVirtual())
      continue;
    const MachineInstr *Def = MRI.getVRegDef(Use.getReg());
    const auto Known = Places.find(Def);
    if (Known == Places.end())
      continue;
    Place Ready = Known->second;
    if (isSlow(getIssueUnit(*Def)))
      Ready = {Ready.Phase + 1, 0};
    else
      Ready.Start += getIssueDistance(*Def, Use.getReg(), MI, Use.getReg());
    Result = std::max(Result, Ready);
  }
  return Result;
}

void PhaseCounter::add(const MachineInstr &MI) {
  const Place P = getPlace(MI);
  Places[&MI] = P;
  if (Phases.size() <= P.Phase)
    Phases.resize(P.Phase + 1);
  const bool HasWord = getIssueUnit(MI) != IssueUnit::None;
  Phases[P.Phase].Work += HasWord;
  Phases[P.Phase].Length =
      std::max(Phases[P.Phase].Length, P.Start + unsigned(HasWord));
}

unsigned PhaseCounter::getBusyCycles() const {
  unsigned Busy = 0, Spare = 0;
  for (const Phase &P : Phases) {
    const unsigned Available = P.Work + Spare;
    Busy += P.Work + std::max(P.Length, Available) - Available;
    Spare = std::max(P.Length, Available) - P.Length;
  }
  return Busy;
}

unsigned KGPU::estimateBusyCycles(const MachineBasicBlock &Block) {
  PhaseCounter Counter;
  for (const MachineInstr &MI : Block)
    if (!MI.isDebugInstr() && !MI.isPHI())
      Counter.add(MI);
  return Counter.getBusyCycles();
}
