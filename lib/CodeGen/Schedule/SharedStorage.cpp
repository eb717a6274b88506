//===- SharedStorage.cpp - Order of half and full registers ---------------===//

#include "CodeGen/Schedule/SharedStorage.h"
#include "CodeGen/Schedule/IssueDistance.h"
#include "CodeGen/Target/KGPUTargetMachine.h"
#include "llvm/CodeGen/ScheduleDAGInstrs.h"

using namespace llvm;

namespace {

class SharedStorage : public ScheduleDAGMutation {
public:
  explicit SharedStorage(const KGPUTargetMachine &TM) : TM(TM) {}
  void apply(ScheduleDAGInstrs *DAG) override;

private:
  void order(ScheduleDAGInstrs &DAG, SUnit &SU, const MachineOperand &MO);
  void enter(SUnit &SU);

  const KGPUTargetMachine &TM;
  DenseMap<MCRegister, SUnit *> LastDef;
  DenseMap<MCRegister, SmallVector<SUnit *, 4>> Uses; ///< Since then.
};

} // namespace

/// Behind earlier accesses of the registers that overlap with that of \p MO.
void SharedStorage::order(ScheduleDAGInstrs &DAG, SUnit &SU,
                          const MachineOperand &MO) {
  // The infrastructure gives definitions that nobody reads no order among
  // themselves, but only the last one stands for all of them below.
  if (SUnit *Def = MO.isDef() ? LastDef.lookup(MO.getReg().asMCReg()) : nullptr;
      Def && Def != &SU) {
    SDep Edge(Def, SDep::Output, MO.getReg());
    Edge.setLatency(0);
    DAG.addEdge(&SU, Edge);
  }
  for (KGPURegisterInfo::RegAlias Other :
       KGPURegisterInfo::getRegAliasSet(TM, MO.getReg().asMCReg())) {
    if (SUnit *Def = LastDef.lookup(Other.Reg); Def && Def != &SU) {
      SDep Edge(Def, MO.isDef() ? SDep::Output : SDep::Data, Other.Reg);
      Edge.setLatency(
          MO.isDef() ? 0
                     : KGPU::getIssueDistance(*Def->getInstr(), Other.Reg,
                                              *SU.getInstr(), MO.getReg()));
      DAG.addEdge(&SU, Edge);
    }
    if (!MO.isDef())
      continue;
    for (SUnit *Use : Uses[Other.Reg])
      if (Use != &SU)
        DAG.addEdge(&SU, SDep(Use, SDep::Anti, Other.Reg));
  }
}

/// Constant registers share nothing, and most instructions read some.
static bool isAccess(const MachineOperand &MO) {
  return MO.isReg() && MO.getReg().isPhysical() &&
         (MO.isDef() ||
          !KGPURegisterInfo::isConstRegisterClass(
              KGPURegisterInfo::getPhysRegClass(MO.getReg().asMCReg())));
}

void SharedStorage::enter(SUnit &SU) {
  for (const MachineOperand &MO : SU.getInstr()->operands()) {
    if (!isAccess(MO))
      continue;
    const MCRegister Reg = MO.getReg().asMCReg();
    if (MO.isDef()) {
      LastDef[Reg] = &SU;
      Uses[Reg].clear();
    }
  }
  for (const MachineOperand &MO : SU.getInstr()->operands())
    if (isAccess(MO) && MO.isUse())
      Uses[MO.getReg().asMCReg()].push_back(&SU);
}

/// The units come in the order of the program.
void SharedStorage::apply(ScheduleDAGInstrs *DAG) {
  LastDef.clear();
  Uses.clear();
  for (SUnit &SU : DAG->SUnits) {
    for (const MachineOperand &MO : SU.getInstr()->operands())
      if (isAccess(MO))
        order(*DAG, SU, MO);
    enter(SU);
  }
}

std::unique_ptr<ScheduleDAGMutation>
KGPU::createSharedStorageMutation(const KGPUTargetMachine &TM) {
  return std::make_unique<SharedStorage>(TM);
}
