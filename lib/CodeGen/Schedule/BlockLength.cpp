//===- BlockLength.cpp - How long a block takes, as it changes ------------===//

#include "CodeGen/Schedule/BlockLength.h"
#include "CodeGen/Schedule/IssueDistance.h"
#include "CodeGen/Schedule/WaveClock.h"
#include "llvm/CodeGen/MachineFunction.h"

using namespace llvm;
using namespace llvm::KGPU;

BlockLength::BlockLength(const MachineBasicBlock &Block) {
  Places.reserve(Block.size());
  for (const MachineInstr &MI : Block)
    if (!MI.isPHI() && getIssueUnit(MI) != IssueUnit::None)
      add(MI);
}

void BlockLength::add(const MachineInstr &MI) {
  const MachineRegisterInfo &MRI = MI.getMF()->getRegInfo();
  for (const MachineOperand &Use : MI.uses()) {
    if (!Use.isReg() || !Use.getReg().isVirtual())
      continue;
    const MachineInstr *Def = MRI.getVRegDef(Use.getReg());
    const auto Place = Places.find(Def);
    if (Place != Places.end())
      Sources.push_back({Place->second,
                         getIssueDistance(*Def, Use.getReg(), MI, Use.getReg()),
                         !isArithmetic(*Def)});
  }
  Places[&MI] = Steps.size();
  Steps.push_back({unsigned(Sources.size()), /*IsRemoved=*/false});
}

void BlockLength::remove(const MachineInstr &MI) {
  const auto Place = Places.find(&MI);
  Steps[Place->second].IsRemoved = true;
  // Another instruction may get its memory.
  Places.erase(Place);
}

unsigned BlockLength::get(const MachineInstr *Without) const {
  const unsigned Left = Without ? Places.find(Without)->second : ~0u;
  SmallVector<std::pair<unsigned, unsigned>, 64> Starts(Steps.size());
  unsigned Slots = 0, End = 0, EndWithoutSlow = 0, FirstSource = 0;
  for (unsigned N = 0; N < Steps.size(); ++N) {
    const Step &S = Steps[N];
    const auto Reads =
        makeArrayRef(Sources).slice(FirstSource, S.SourcesEnd - FirstSource);
    FirstSource = S.SourcesEnd;
    if (S.IsRemoved || N == Left)
      continue;
    auto &[Start, StartWithoutSlow] = Starts[N];
    for (const Source &Read : Reads) {
      if (Steps[Read.Place].IsRemoved || Read.Place == Left)
        continue;
      const auto [Written, WrittenWithoutSlow] = Starts[Read.Place];
      Start = std::max(Start, Written + Read.Distance);
      if (!Read.IsSlow)
        StartWithoutSlow =
            std::max(StartWithoutSlow, WrittenWithoutSlow + Read.Distance);
    }
    End = std::max(End, Start + 1);
    EndWithoutSlow = std::max(EndWithoutSlow, StartWithoutSlow + 1);
    ++Slots;
  }
  return std::max(End, Slots) + std::max(EndWithoutSlow, Slots);
}
