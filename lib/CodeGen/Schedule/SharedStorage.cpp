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
  /// The instructions that accessed a register last.
  struct Accesses {
    SUnit *Def = nullptr;
    SmallVector<SUnit *, 4> Uses; ///< Since then.
  };

  void order(ScheduleDAGInstrs &DAG, SUnit &SU, const MachineOperand &MO);

  const KGPUTargetMachine &TM;
  DenseMap<MCRegister, Accesses> Last;
};

} // namespace

/// Behind earlier accesses of the registers that overlap with that of \p MO.
void SharedStorage::order(ScheduleDAGInstrs &DAG, SUnit &SU,
                          const MachineOperand &MO) {
  // The infrastructure gives definitions that nobody reads no order among
  // themselves, but only the last one stands for all of them below.
  if (MO.isDef()) {
    const auto Same = Last.find(MO.getReg().asMCReg());
    if (Same != Last.end() && Same->second.Def && Same->second.Def != &SU) {
      SDep Edge(Same->second.Def, SDep::Output, MO.getReg());
      Edge.setLatency(0);
      DAG.addEdge(&SU, Edge);
    }
  }
  for (KGPURegisterInfo::RegAlias Other :
       KGPURegisterInfo::getRegAliasSet(TM, MO.getReg().asMCReg())) {
    const auto Found = Last.find(Other.Reg);
    if (Found == Last.end())
      continue;
    if (SUnit *Def = Found->second.Def; Def && Def != &SU) {
      SDep Edge(Def, MO.isDef() ? SDep::Output : SDep::Data, Other.Reg);
      Edge.setLatency(
          MO.isDef() ? 0
                     : KGPU::getIssueDistance(*Def->getInstr(), Other.Reg,
                                              *SU.getInstr(), MO.getReg()));
      DAG.addEdge(&SU, Edge);
    }
    if (!MO.isDef())
      continue;
    for (SUnit *Use : Found->second.Uses)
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

/// The units come in the order of the program.
void SharedStorage::apply(ScheduleDAGInstrs *DAG) {
  Last.clear();
  SmallVector<const MachineOperand *, 8> Operands;
  for (SUnit &SU : DAG->SUnits) {
    Operands.clear();
    for (const MachineOperand &MO : SU.getInstr()->operands())
      if (isAccess(MO))
        Operands.push_back(&MO);
    for (const MachineOperand *MO : Operands)
      order(*DAG, SU, *MO);
    for (const MachineOperand *MO : Operands)
      if (MO->isDef())
        Last[MO->getReg().asMCReg()] = {&SU, {}};
    for (const MachineOperand *MO : Operands)
      if (MO->isUse())
        Last[MO->getReg().asMCReg()].Uses.push_back(&SU);
  }
}

std::unique_ptr<ScheduleDAGMutation>
KGPU::createSharedStorageMutation(const KGPUTargetMachine &TM) {
  return std::make_unique<SharedStorage>(TM);
}
