//===- RegisterMatrix.cpp - Live ranges of each physical register ---------===//

#include "CodeGen/RegAlloc/Greedy/RegisterMatrix.h"
#include "llvm/CodeGen/LiveIntervals.h"
#include "llvm/CodeGen/MachineFunction.h"
#include "llvm/CodeGen/TargetSubtargetInfo.h"
#include "llvm/CodeGen/VirtRegMap.h"

using namespace llvm;

// Tracks what occupies each physical register, in one of two forms. At first, assign() merges the
// slots of an interval into the bits of the register, which makes checks cheap but doesn't record
// whose bits they are. buildUnions() switches to LiveIntervalUnions for good, and unassign(),
// findInterference() and query() depend on that switch. Clobbers by calls are looked up by
// register mask and cached for one interval at a time, until another interval is checked or
// UserTag changes.
RegisterMatrix::RegisterMatrix(const MachineFunction &MF, LiveIntervals &LIS,
                               VirtRegMap &VRM)
    : LIS(LIS), VRM(VRM), TRI(*MF.getSubtarget().getRegisterInfo()),
      Chunks(TRI.getNumRegs() / ChunkSize + 1),
      Bits(SlotBits(*LIS.getSlotIndexes())) {
  for (auto [Slot, Mask] : zip(LIS.getRegMaskSlots(), LIS.getRegMaskBits()))
    Calls[Mask].push_back(Slot);
}

RegisterMatrix::PhysRegInfo &RegisterMatrix::makeInfo(MCRegister Reg) {
  auto &Chunk = Chunks[Reg / ChunkSize];
  if (!Chunk)
    Chunk =
        std::make_unique<std::array<std::unique_ptr<PhysRegInfo>, ChunkSize>>();
  std::unique_ptr<PhysRegInfo> &P = (*Chunk)[Reg % ChunkSize];
  P = std::make_unique<PhysRegInfo>(
      Segments, LIS.getRegUnit(*MCRegUnitIterator(Reg, &TRI)));
  // Fixed ranges are merged into the same bits, so that hasInterference() needs a single test for
  // them and the assigned intervals. This is a copy, unlike the reference in Fixed.
  if (Bits)
    P->Interference.add(Bits->get(P->Fixed));
  return *P;
}

void RegisterMatrix::buildUnions() {
  if (!Bits)
    return;
  // From here on, checks use the unions, and another call returns early. The unions are filled
  // from VRM, as the bits can't be traced back to intervals.
  Bits.reset();
  const MachineRegisterInfo &MRI = VRM.getRegInfo();
  for (unsigned I = 0, E = MRI.getNumVirtRegs(); I != E; ++I) {
    const Register Reg = Register::index2VirtReg(I);
    if (!VRM.hasPhys(Reg))
      continue;
    LiveInterval &LI = LIS.getInterval(Reg);
    getInfo(VRM.getPhys(Reg)).Assigned.unify(LI, LI);
  }
}

void RegisterMatrix::assign(LiveInterval &LI, MCRegister Reg) {
  VRM.assignVirt2Phys(LI.reg(), Reg);
  PhysRegInfo &P = getInfo(Reg);
  if (Bits)
    P.Interference.add(Bits->get(LI));
  else
    P.Assigned.unify(LI, LI);
}

void RegisterMatrix::unassign(LiveInterval &LI) {
  // The register has to be read before clearVirt() forgets it. LI must still have the segments
  // that were unified, since extract() looks for exactly these.
  PhysRegInfo &P = getInfo(VRM.getPhys(LI.reg()));
  VRM.clearVirt(LI.reg());
  P.Assigned.extract(LI, LI);
}

void RegisterMatrix::removeClobbered(const LiveInterval &LI,
                                     BitVector &Regs) const {
  const auto FindSlot = [](ArrayRef<SlotIndex> Slots, SlotIndex From) {
    return partition_point(Slots, [From](SlotIndex S) { return S < From; });
  };
  const ArrayRef<SlotIndex> All = LIS.getRegMaskSlots();
  for (const LiveRange::Segment &S : LI) {
    const auto First = FindSlot(All, S.start), Last = FindSlot(All, S.end);
    // Visits the calls one by one if they are few, or else searches once per mask: 1000 calls with
    // 3 masks take 3 searches. A call at the start of a segment counts, one at its end doesn't.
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

void RegisterMatrix::computeCurrent(const LiveInterval &LI) {
  CurrentReg = LI.reg();
  CurrentTag = UserTag;
  if (Bits)
    Current = Bits->get(LI);
  // Stays empty if the function has no calls with masks, which callers take as no register being
  // clobbered.
  Usable.clear();
  if (!Calls.empty()) {
    Usable.resize(TRI.getNumRegs(), true);
    removeClobbered(LI, Usable);
  }
}

bool RegisterMatrix::hasFixedInterference(const LiveInterval &LI,
                                          MCRegister Reg,
                                          const PhysRegInfo &P) {
  // An undefined member of a tuple.
  if (LI.empty())
    return false;
  setCurrent(LI);
  return (!Usable.empty() && !Usable.test(Reg)) || LI.overlaps(P.Fixed);
}

bool RegisterMatrix::hasFixedInterference(const LiveInterval &LI,
                                          MCRegister Reg) {
  return hasFixedInterference(LI, Reg, getInfo(Reg));
}

bool RegisterMatrix::hasUnionInterference(const LiveInterval &LI,
                                          MCRegister Reg, PhysRegInfo &P) {
  if (hasFixedInterference(LI, Reg, P))
    return true;
  if (LI.empty())
    return false;
  const SlotIndex End = LI.endIndex();
  const PhysRegInfo::Segment &Found = P.Found;
  // Any overlap with an assigned segment is enough here, so the cached one may serve even if it
  // isn't the first. The tag is compared first because Found has no valid slots before the first
  // search.
  const bool IsKnown = !P.Assigned.changedSince(Found.Tag) &&
                       Found.Start < End && LI.beginIndex() < Found.Stop &&
                       LI.overlaps(Found.Start, Found.Stop);
  return IsKnown || findInterference(LI, P) < End;
}

SlotIndex RegisterMatrix::findInterference(const LiveRange &Range,
                                           PhysRegInfo &P) {
  const SlotIndex Begin = Range.beginIndex(), End = Range.endIndex();
  PhysRegInfo::Segment &Found = P.Found;
  // If no segment ends between From and Begin, the cached one is also the first to end after
  // Begin. With From 10, Start 40 and Stop 60, the range [20, 30) is free and yields 30, while
  // [20, 50) yields 40. If Start lies beyond the first segment of Range, a hole may cover it, so
  // the search has to run.
  if (!P.Assigned.changedSince(Found.Tag) && Found.From <= Begin &&
      Begin < Found.Stop) {
    if (End <= Found.Start)
      return End;
    if (Found.Start < Range.begin()->end)
      return std::max(Found.Start, Begin);
  }
  if (P.Assigned.empty() || Begin >= P.Assigned.endIndex())
    return End;
  // A query would also collect the interfering registers.
  LiveIntervalUnion::ConstSegmentIter Segment = P.Assigned.find(Begin);
  for (const LiveRange::Segment &S : Range) {
    Segment.advanceTo(S.start);
    if (!Segment.valid())
      return End;
    // Stored before the overlap test, so that a search without a result also helps the next one.
    Found = {S.start, Segment.start(), Segment.stop(), P.Assigned.getTag()};
    if (Segment.start() < S.end)
      return std::max(Segment.start(), S.start);
  }
  return End;
}

LiveIntervalUnion::Query &RegisterMatrix::query(const LiveRange &LI,
                                                MCRegister Reg) {
  PhysRegInfo &P = getInfo(Reg);
  // Each register has one query, so the next call for the same register reuses the object returned
  // here.
  P.Query.init(UserTag, LI, P.Assigned);
  return P.Query;
}
