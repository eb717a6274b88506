//===- PendingValues.cpp - What blocks before have left under way ---------===//

#include "CodeGen/Schedule/PendingValues.h"
#include "CodeGen/Schedule/IssueDistance.h"
#include "CodeGen/Schedule/WaveClock.h"
#include "CodeGen/Target/KGPUTargetMachine.h"
#include "llvm/CodeGen/ScheduleDAGInstrs.h"

using namespace llvm;

namespace {

/// A register that was written shortly before.
struct Write {
  const MachineInstr *MI;
  MCRegister Reg;
  unsigned Ago; ///< Cycles from the write to the first instruction behind.
};

class PendingValues : public ScheduleDAGMutation {
public:
  explicit PendingValues(const KGPUTargetMachine &TM) : TM(TM) {}
  void apply(ScheduleDAGInstrs *DAG) override;

private:
  void enter(MachineBasicBlock::const_iterator Begin,
             MachineBasicBlock::const_iterator End);
  unsigned getDelay(const MachineInstr &Reader) const;

  const KGPUTargetMachine &TM;
  /// By the registers that share the written ones' storage.
  DenseMap<MCRegister, SmallVector<Write, 2>> Writes;
};

} // namespace

/// Arithmetic takes no longer than it takes to issue so many instructions.
static constexpr unsigned MostInstructions = 7;

static bool isAccess(const MachineOperand &MO) {
  return MO.isReg() && MO.getReg().isPhysical();
}

/// When the \p Instrs start that follow each other, in cycles that later ones
/// can rely on, and the next one after them.
static SmallVector<unsigned, MostInstructions + 1>
getStarts(ArrayRef<const MachineInstr *> Instrs) {
  SmallVector<unsigned, MostInstructions + 1> Starts = {0};
  SmallDenseMap<Register, unsigned, 16> Writers;
  for (unsigned I = 0; I < Instrs.size(); ++I) {
    const MachineInstr &MI = *Instrs[I];
    for (const MachineOperand &Use : MI.operands()) {
      if (!Use.isReg() || !Use.isUse())
        continue;
      const auto Writer = Writers.find(Use.getReg());
      if (Writer != Writers.end())
        Starts[I] = std::max(Starts[I],
                             Starts[Writer->second] +
                                 KGPU::getIssueDistance(*Instrs[Writer->second],
                                                        Use.getReg(), MI,
                                                        Use.getReg()));
    }
    for (const MachineOperand &Def : MI.operands())
      if (Def.isReg() && Def.isDef())
        Writers[Def.getReg()] = I;
    Starts.push_back(Starts[I] +
                     (KGPU::getIssueUnit(MI) == KGPU::IssueUnit::ALU));
  }
  return Starts;
}

/// Takes up what the last instructions before \p End compute or sample. What
/// they load comes too late to be waited for at the start of a block.
void PendingValues::enter(MachineBasicBlock::const_iterator Begin,
                          MachineBasicBlock::const_iterator End) {
  SmallVector<const MachineInstr *, MostInstructions> Last;
  while (End != Begin && Last.size() < MostInstructions)
    if (!(--End)->isMetaInstruction())
      Last.push_back(&*End);
  std::reverse(Last.begin(), Last.end());
  const auto Starts = getStarts(Last);
  for (unsigned I = 0; I < Last.size(); ++I)
    for (const MachineOperand &Def : Last[I]->defs()) {
      if (!isAccess(Def) || !(KGPU::isArithmetic(*Last[I]) ||
                              KGPUInstrInfo::isTextureInstruction(*Last[I])))
        continue;
      const MCRegister Reg = Def.getReg().asMCReg();
      const Write New = {Last[I], Reg, Starts.back() - Starts[I]};
      Writes[Reg].push_back(New);
      for (KGPURegisterInfo::RegAlias Other :
           KGPURegisterInfo::getRegAliasSet(TM, Reg))
        Writes[Other.Reg].push_back(New);
    }
}

/// Cycles until \p Reader finds all that it reads.
unsigned PendingValues::getDelay(const MachineInstr &Reader) const {
  unsigned Delay = 0;
  for (const MachineOperand &Use : Reader.operands()) {
    if (!isAccess(Use) || !Use.isUse())
      continue;
    const auto Found = Writes.find(Use.getReg().asMCReg());
    if (Found == Writes.end())
      continue;
    for (const Write &W : Found->second) {
      const unsigned Distance =
          KGPU::getIssueDistance(*W.MI, W.Reg, Reader, Use.getReg());
      if (Distance > W.Ago)
        Delay = std::max(Delay, Distance - W.Ago);
    }
  }
  return Delay;
}

void PendingValues::apply(ScheduleDAGInstrs *DAG) {
  if (DAG->SUnits.empty())
    return;
  Writes.clear();
  const MachineBasicBlock &MBB = *DAG->SUnits.front().getInstr()->getParent();
  const MachineBasicBlock::const_iterator First = DAG->begin();
  if (First != MBB.begin())
    enter(MBB.begin(), First);
  else {
    // Most paths into a loop come from its end.
    const auto IsLatch = [&](const MachineBasicBlock *Pred) {
      return Pred->getNumber() >= MBB.getNumber();
    };
    const bool IsLoop = any_of(MBB.predecessors(), IsLatch);
    // What a block leaves for its own next iteration depends on the new order.
    for (const MachineBasicBlock *Pred : MBB.predecessors())
      if (Pred != &MBB && (!IsLoop || IsLatch(Pred)))
        enter(Pred->begin(), Pred->end());
  }
  if (Writes.empty())
    return;
  for (SUnit &SU : DAG->SUnits)
    SU.TopReadyCycle = getDelay(*SU.getInstr());
}

std::unique_ptr<ScheduleDAGMutation>
KGPU::createPendingValuesMutation(const KGPUTargetMachine &TM) {
  return std::make_unique<PendingValues>(TM);
}
