//===- PendingValues.cpp - Latency across basic block boundaries ----------===//

#include "CodeGen/Schedule/PendingValues.h"
#include "CodeGen/Schedule/IssueDistance.h"
#include "CodeGen/Schedule/WaveClock.h"
#include "CodeGen/Target/KGPUTargetMachine.h"
#include "llvm/CodeGen/ScheduleDAGInstrs.h"

using namespace llvm;

namespace {

/// A register definition shortly before the region.
struct PendingDef {
  const MachineInstr *MI;
  MCRegister Reg;
  unsigned Passed; ///< Cycles between \p MI and the start of the region.
};

class PendingValues : public ScheduleDAGMutation {
public:
  explicit PendingValues(const KGPUTargetMachine &TM) : TM(TM) {}
  void apply(ScheduleDAGInstrs *DAG) override;

private:
  void addDefs(MachineBasicBlock::const_iterator Begin,
               MachineBasicBlock::const_iterator End);
  unsigned getDelay(const MachineInstr &User) const;

  const KGPUTargetMachine &TM;
  /// By the defined register, and by all that share its storage.
  DenseMap<MCRegister, SmallVector<PendingDef, 2>> Defs;
};

} // namespace

/// Results of arithmetic are available after this number of instructions.
static constexpr unsigned MaxInstrs = 7;

static bool isPhysReg(const MachineOperand &MO) {
  return MO.isReg() && MO.getReg().isPhysical();
}

/// The issue cycles of the consecutive \p Instrs and of the instruction after
/// them. These are lower bounds: only ALU instructions are sure to take a
/// cycle.
static SmallVector<unsigned, MaxInstrs + 1>
getStarts(ArrayRef<const MachineInstr *> Instrs) {
  SmallVector<unsigned, MaxInstrs + 1> Starts = {0};
  SmallDenseMap<Register, unsigned, 16> Defs;
  for (unsigned I = 0; I < Instrs.size(); ++I) {
    const MachineInstr &MI = *Instrs[I];
    for (const MachineOperand &Use : MI.operands()) {
      if (!Use.isReg() || !Use.isUse())
        continue;
      const auto Def = Defs.find(Use.getReg());
      if (Def != Defs.end())
        Starts[I] =
            std::max(Starts[I], Starts[Def->second] +
                                    KGPU::getIssueDistance(*Instrs[Def->second],
                                                           Use.getReg(), MI,
                                                           Use.getReg()));
    }
    for (const MachineOperand &Def : MI.operands())
      if (Def.isReg() && Def.isDef())
        Defs[Def.getReg()] = I;
    Starts.push_back(Starts[I] +
                     (KGPU::getIssueUnit(MI) == KGPU::IssueUnit::ALU));
  }
  return Starts;
}

/// Adds the results of arithmetic and texture instructions among the last ones
/// before \p End. Loads are ignored: the start of a block is too short to hide
/// their latency.
void PendingValues::addDefs(MachineBasicBlock::const_iterator Begin,
                            MachineBasicBlock::const_iterator End) {
  SmallVector<const MachineInstr *, MaxInstrs> Last;
  while (End != Begin && Last.size() < MaxInstrs)
    if (!(--End)->isMetaInstruction())
      Last.push_back(&*End);
  std::reverse(Last.begin(), Last.end());
  const auto Starts = getStarts(Last);
  for (unsigned I = 0; I < Last.size(); ++I)
    for (const MachineOperand &Def : Last[I]->defs()) {
      if (!isPhysReg(Def) || !(KGPU::isArithmetic(*Last[I]) ||
                               KGPUInstrInfo::isTextureInstruction(*Last[I])))
        continue;
      const MCRegister Reg = Def.getReg().asMCReg();
      const PendingDef New = {Last[I], Reg, Starts.back() - Starts[I]};
      Defs[Reg].push_back(New);
      for (KGPURegisterInfo::RegAlias Alias :
           KGPURegisterInfo::getRegAliasSet(TM, Reg))
        Defs[Alias.Reg].push_back(New);
    }
}

/// Cycles from the start of the region until the operands of \p User are
/// available.
unsigned PendingValues::getDelay(const MachineInstr &User) const {
  unsigned Delay = 0;
  for (const MachineOperand &Use : User.operands()) {
    if (!isPhysReg(Use) || !Use.isUse())
      continue;
    const auto Found = Defs.find(Use.getReg().asMCReg());
    if (Found == Defs.end())
      continue;
    for (const PendingDef &Def : Found->second) {
      const unsigned Distance =
          KGPU::getIssueDistance(*Def.MI, Def.Reg, User, Use.getReg());
      if (Distance > Def.Passed)
        Delay = std::max(Delay, Distance - Def.Passed);
    }
  }
  return Delay;
}

void PendingValues::apply(ScheduleDAGInstrs *DAG) {
  if (DAG->SUnits.empty())
    return;
  Defs.clear();
  const MachineBasicBlock &MBB = *DAG->SUnits.front().getInstr()->getParent();
  const MachineBasicBlock::const_iterator First = DAG->begin();
  if (First != MBB.begin())
    addDefs(MBB.begin(), First);
  else {
    // For loop headers, only consider latches: most iterations start there.
    const auto IsLatch = [&](const MachineBasicBlock *Pred) {
      return Pred->getNumber() >= MBB.getNumber();
    };
    const bool IsLoop = any_of(MBB.predecessors(), IsLatch);
    // In a loop of one block, pending results depend on the new schedule.
    for (const MachineBasicBlock *Pred : MBB.predecessors())
      if (Pred != &MBB && (!IsLoop || IsLatch(Pred)))
        addDefs(Pred->begin(), Pred->end());
  }
  if (Defs.empty())
    return;
  for (SUnit &SU : DAG->SUnits)
    SU.TopReadyCycle = getDelay(*SU.getInstr());
}

std::unique_ptr<ScheduleDAGMutation>
KGPU::createPendingValuesMutation(const KGPUTargetMachine &TM) {
  return std::make_unique<PendingValues>(TM);
}
