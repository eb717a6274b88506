//===- GreedyEviction.cpp - Evict live intervals from registers -----------===//
//
// Finds a physical register for a live interval when no register is free, and
// evicts the intervals that interfere there. They return to the queue. The
// members of a register tuple, which have to be consecutive, are evicted
// together. A single interval is only evicted if its spill weight is lower, or
// if the evicting interval can't be spilled.
//
// Of all registers, the one with the lowest cost is selected. The cost grows
// with the length of evicted tuples, and with the number of evicted intervals
// that are in the register of their hint; if it is equal, the spill weights
// decide.
//
//===----------------------------------------------------------------------===//

#include "CodeGen/RegAlloc/Greedy/GreedyAllocator.h"
#include "CodeGen/State/RegisterHints.h"
#include "CodeGen/Target/KGPUTargetMachine.h"
#include "Support/Recovery.h"
#include "llvm/CodeGen/LiveIntervals.h"
#include "llvm/CodeGen/VirtRegMap.h"
#include "llvm/Support/CommandLine.h"

using namespace llvm;

static cl::opt<unsigned> DropUntilCascade(
    "kgpu-drop-vector-until-cascade", cl::init(8), cl::Hidden,
    cl::desc("Try evict droppable vector until hit specific cascade value"));

bool KGPURAGreedy::checkKGPUPhysRegInterference(LiveInterval &LI,
                                                MCRegister Reg) const {
  return Matrix->hasInterference(LI, Reg) ||
         any_of(KGPURegisterInfo::getRegAliasSet(*TM, Reg),
                [&](KGPURegisterInfo::RegAlias Alias) {
                  return Matrix->hasInterference(LI, Alias.Reg);
                });
}

bool KGPURAGreedy::canEvictInterference(LiveInterval &LI, MCRegister Reg,
                                        EvictionCost &Limit) {
  constexpr unsigned MaxInterferences = 10;
  const unsigned Cascade =
      info(LI.reg()).Cascade ? info(LI.reg()).Cascade : NextCascade;
  const bool IsUrgent = isUnspillable(LI.reg());
  EvictionCost Cost;
  for (MCPhysReg Alias : Registers.getOverlapping(Reg)) {
    if (Matrix->hasFixedInterference(LI, Alias))
      return false;
    // Query interferences one by one: usually the first one can't be evicted,
    // and the next one may be thousands of blocks later.
    LiveIntervalUnion::Query &Q = Matrix->query(LI, Alias);
    for (unsigned I = 0; I != Q.interferingVRegs(I + 1).size(); ++I) {
      if (I + 1 == MaxInterferences)
        return false;
      const LiveInterval *Other = Q.interferingVRegs(I + 1)[I];
      const Register Holder = Other->reg();
      if (KGPURI::getKind(*MRI, Holder) == KGPURI::RegConst ||
          info(Holder).Stage == StageDone ||
          (IsUrgent ? isUnspillable(Holder) : !Other->isSpillable()))
        return false;
      const VectorIntvInfo *Vector = findVector(Holder);
      // After that many evictions, optional tuples are only evicted for
      // unspillable intervals.
      const bool IsProtected = Vector &&
                               Vector->State == VectorIntvInfo::Drop &&
                               NextCascade >= DropUntilCascade;
      if (Cascade <= info(Holder).Cascade || IsProtected) {
        if (!IsUrgent)
          return false;
        Cost.BrokenHints += 10;
      }
      Cost.BrokenHints +=
          Vector ? Vector->Members.size() : VRM->hasPreferredPhys(Holder);
      Cost.MaxWeight = std::max(Cost.MaxWeight, Other->weight());
      if (!(Cost < Limit))
        return false;
      if (!IsUrgent && !Vector && LI.weight() <= Other->weight())
        return false;
    }
  }
  Limit = Cost;
  return true;
}

void KGPURAGreedy::evictInterference(LiveInterval &LI, MCRegister Reg,
                                     SmallVectorImpl<Register> &Evicted) {
  unsigned &Cascade = info(LI.reg()).Cascade;
  if (!Cascade)
    Cascade = NextCascade++;
  const unsigned EvictorCascade = Cascade;

  SmallVector<Register, 8> Holders;
  for (MCPhysReg Alias : Registers.getOverlapping(Reg))
    for (const LiveInterval *Other :
         Matrix->query(LI, Alias).interferingVRegs())
      Holders.push_back(Other->reg());
  for (Register Holder : Holders) {
    // Evicted already, together with another member of its tuple.
    if (!VRM->hasPhys(Holder))
      continue;
    SmallVector<Register, 4> ToEvict{Holder};
    if (const VectorIntvInfo *Vector = findVector(Holder))
      ToEvict = Vector->Members;
    for (Register Member : ToEvict) {
      if (!Member || !VRM->hasPhys(Member))
        continue;
      unassign(LIS->getInterval(Member));
      info(Member).Cascade = EvictorCascade;
      Evicted.push_back(Member);
    }
  }
  Matrix->invalidateVirtRegs();
}

MCRegister KGPURAGreedy::tryEvict(LiveInterval &LI,
                                  SmallVectorImpl<Register> &Evicted,
                                  EvictionCost Limit) {
  const AllocationTimer Timer("Evict");
  MCRegister Best;
  for (MCPhysReg Reg : getOrder(LI.reg()))
    if (Registers.isAvailable(Reg, *MRI->getRegClass(LI.reg())) &&
        canEvictInterference(LI, Reg, Limit))
      Best = Reg;
  if (Best)
    evictInterference(LI, Best, Evicted);
  return Best;
}
