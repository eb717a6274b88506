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
      Parts(TRI.getNumRegs() / PartSize + 1),
      Bits(SlotBits(*LIS.getSlotIndexes())) {
  for (auto [Slot, Mask] : zip(LIS.getRegMaskSlots(), LIS.getRegMaskBits()))
    Calls[Mask].push_back(Slot);
}

RegisterMatrix::Place &RegisterMatrix::makePlace(MCRegister Reg) {
  auto &Part = Parts[Reg / PartSize];
  if (!Part)
    Part = std::make_unique<std::array<std::unique_ptr<Place>, PartSize>>();
  std::unique_ptr<Place> &P = (*Part)[Reg % PartSize];
  P = std::make_unique<Place>(Segments,
                              LIS.getRegUnit(*MCRegUnitIterator(Reg, &TRI)));
  if (Bits)
    P->Taken.add(Bits->get(P->Fixed));
  return *P;
}

void RegisterMatrix::expectChanges() {
  if (!Bits)
    return;
  Bits.reset();
  const MachineRegisterInfo &MRI = VRM.getRegInfo();
  for (unsigned I = 0, E = MRI.getNumVirtRegs(); I != E; ++I) {
    const Register Reg = Register::index2VirtReg(I);
    if (!VRM.hasPhys(Reg))
      continue;
    LiveInterval &LI = LIS.getInterval(Reg);
    getPlace(VRM.getPhys(Reg)).Values.unify(LI, LI);
  }
}

void RegisterMatrix::assign(LiveInterval &LI, MCRegister Reg) {
  VRM.assignVirt2Phys(LI.reg(), Reg);
  Place &P = getPlace(Reg);
  if (Bits)
    P.Taken.add(Bits->get(LI));
  else
    P.Values.unify(LI, LI);
}

void RegisterMatrix::unassign(LiveInterval &LI) {
  Place &P = getPlace(VRM.getPhys(LI.reg()));
  VRM.clearVirt(LI.reg());
  P.Values.extract(LI, LI);
}

void RegisterMatrix::removeChangedByCalls(const LiveInterval &LI,
                                          BitVector &Regs) const {
  const auto FindSlot = [](ArrayRef<SlotIndex> Slots, SlotIndex From) {
    return partition_point(Slots, [From](SlotIndex S) { return S < From; });
  };
  const ArrayRef<SlotIndex> All = LIS.getRegMaskSlots();
  for (const LiveRange::Segment &S : LI) {
    const auto First = FindSlot(All, S.start), Last = FindSlot(All, S.end);
    if (size_t(Last - First) <= Calls.size()) {
      for (size_t I = First - All.begin(), E = Last - All.begin(); I != E; ++I)
        Regs.clearBitsNotInMask(LIS.getRegMaskBits()[I]);
      continue;
    }
    for (const auto &[Mask, Slots] : Calls) {
      const auto Call = FindSlot(Slots, S.start);
      if (Call != Slots.end() && *Call < S.end)
        Regs.clearBitsNotInMask(Mask);
    }
  }
}

void RegisterMatrix::enterNew(const LiveInterval &LI) {
  CurrentOf = LI.reg();
  CurrentAt = UserTag;
  if (Bits)
    Current = Bits->get(LI);
  Usable.clear();
  if (!Calls.empty()) {
    Usable.resize(TRI.getNumRegs(), true);
    removeChangedByCalls(LI, Usable);
  }
}

bool RegisterMatrix::isFixed(const LiveInterval &LI, MCRegister Reg,
                             const Place &P) {
  // A member of a vector that nobody has given a value.
  if (LI.empty())
    return false;
  enter(LI);
  return (!Usable.empty() && !Usable.test(Reg)) || LI.overlaps(P.Fixed);
}

bool RegisterMatrix::isFixed(const LiveInterval &LI, MCRegister Reg) {
  return isFixed(LI, Reg, getPlace(Reg));
}

bool RegisterMatrix::isTakenByRange(const LiveInterval &LI, MCRegister Reg,
                                    Place &P) {
  if (isFixed(LI, Reg, P))
    return true;
  if (LI.empty())
    return false;
  const SlotIndex End = LI.endIndex();
  const Place::Segment &Found = P.Found;
  const bool IsKnown = !P.Values.changedSince(Found.Tag) && Found.Start < End &&
                       LI.beginIndex() < Found.Stop &&
                       LI.overlaps(Found.Start, Found.Stop);
  return IsKnown || findHolder(LI, P) < End;
}

SlotIndex RegisterMatrix::findHolder(const LiveRange &Range, Place &P) {
  const SlotIndex Begin = Range.beginIndex(), End = Range.endIndex();
  Place::Segment &Found = P.Found;
  if (!P.Values.changedSince(Found.Tag) && Found.From <= Begin &&
      Begin < Found.Stop) {
    if (End <= Found.Start)
      return End;
    if (Found.Start < Range.begin()->end)
      return std::max(Found.Start, Begin);
  }
  if (P.Values.empty() || Begin >= P.Values.endIndex())
    return End;
  // A query would also note which value it is.
  LiveIntervalUnion::ConstSegmentIter Value = P.Values.find(Begin);
  for (const LiveRange::Segment &S : Range) {
    Value.advanceTo(S.start);
    if (!Value.valid())
      return End;
    Found = {S.start, Value.start(), Value.stop(), P.Values.getTag()};
    if (Value.start() < S.end)
      return std::max(Value.start(), S.start);
  }
  return End;
}

LiveIntervalUnion::Query &RegisterMatrix::query(const LiveRange &LI,
                                                MCRegister Reg) {
  Place &P = getPlace(Reg);
  P.Query.init(UserTag, LI, P.Values);
  return P.Query;
}
