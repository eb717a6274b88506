//===- RegisterMatrix.cpp - Which values are in which registers -----------===//

#include "CodeGen/RegAlloc/Greedy/RegisterMatrix.h"
#include "llvm/CodeGen/LiveIntervals.h"
#include "llvm/CodeGen/MachineFunction.h"
#include "llvm/CodeGen/TargetSubtargetInfo.h"
#include "llvm/CodeGen/VirtRegMap.h"

using namespace llvm;

RegisterMatrix::RegisterMatrix(const MachineFunction &MF, LiveIntervals &LIS,
                               VirtRegMap &VRM)
    : LIS(LIS), VRM(VRM), TRI(*MF.getSubtarget().getRegisterInfo()),
      Parts(TRI.getNumRegUnits() / PartSize + 1) {}

RegisterMatrix::Place &RegisterMatrix::getPlace(unsigned Unit) {
  auto &Part = Parts[Unit / PartSize];
  if (!Part)
    Part = std::make_unique<std::array<std::unique_ptr<Place>, PartSize>>();
  std::unique_ptr<Place> &P = (*Part)[Unit % PartSize];
  if (!P)
    P = std::make_unique<Place>(Segments);
  return *P;
}

void RegisterMatrix::assign(LiveInterval &LI, MCRegister Reg) {
  VRM.assignVirt2Phys(LI.reg(), Reg);
  for (MCRegUnitIterator Unit(Reg, &TRI); Unit.isValid(); ++Unit)
    getPlace(*Unit).Values.unify(LI, LI);
}

void RegisterMatrix::unassign(LiveInterval &LI) {
  const MCRegister Reg = VRM.getPhys(LI.reg());
  VRM.clearVirt(LI.reg());
  for (MCRegUnitIterator Unit(Reg, &TRI); Unit.isValid(); ++Unit)
    getPlace(*Unit).Values.extract(LI, LI);
}

bool RegisterMatrix::isFixed(const LiveInterval &LI, MCRegister Reg) {
  if (MaskedFor != LI.reg() || MaskedAt != UserTag) {
    MaskedFor = LI.reg();
    MaskedAt = UserTag;
    Usable.clear();
    LIS.checkRegMaskInterference(const_cast<LiveInterval &>(LI), Usable);
  }
  if (!Usable.empty() && !Usable.test(Reg))
    return true;
  for (MCRegUnitIterator Unit(Reg, &TRI); Unit.isValid(); ++Unit)
    if (LI.overlaps(LIS.getRegUnit(*Unit)))
      return true;
  return false;
}

LiveIntervalUnion::Query &RegisterMatrix::query(const LiveRange &LI,
                                                MCRegister Reg) {
  Place &P = getPlace(*MCRegUnitIterator(Reg, &TRI));
  P.Query.init(UserTag, LI, P.Values);
  return P.Query;
}
