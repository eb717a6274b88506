//===- GreedyEviction.cpp - Interference, and who has to make room --------===//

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
  return Matrix->isTaken(LI, Reg) ||
         any_of(KGPURegisterInfo::getRegAliasSet(*TM, Reg),
                [&](KGPURegisterInfo::RegAlias Alias) {
                  return Matrix->isTaken(LI, Alias.Reg);
                });
}

bool KGPURAGreedy::canEvictInterference(LiveInterval &LI, MCRegister Reg,
                                        bool IsHint, EvictionCost &Limit) {
  constexpr unsigned TooMany = 10;
  const unsigned Cascade =
      info(LI.reg()).Cascade ? info(LI.reg()).Cascade : NextCascade;
  const bool Urgent = isUnspillable(LI.reg());
  EvictionCost Cost;
  for (MCPhysReg Alias : Registers.getOverlapping(Reg)) {
    if (Matrix->isFixed(LI, Alias))
      return false;
    // One after the other: mostly the first one stays, and the next may live
    // thousands of blocks behind it.
    LiveIntervalUnion::Query &Others = Matrix->query(LI, Alias);
    for (unsigned I = 0; I != Others.interferingVRegs(I + 1).size(); ++I) {
      if (I + 1 == TooMany)
        return false;
      const LiveInterval *Other = Others.interferingVRegs(I + 1)[I];
      const Register Holder = Other->reg();
      if (KGPURI::getKind(*MRI, Holder) == KGPURI::RegConst ||
          info(Holder).Stage == StageDone ||
          (Urgent ? isUnspillable(Holder) : !Other->isSpillable()))
        return false;
      const VectorIntvInfo *Vector = findVector(Holder);
      // After so many rounds, vectors that were kept for their own sake stay.
      const bool IsKept = Vector && Vector->State == VectorIntvInfo::Drop &&
                          NextCascade >= DropUntilCascade;
      if (Cascade <= info(Holder).Cascade || IsKept) {
        if (!Urgent)
          return false;
        Cost.BrokenHints += 10;
      }
      const bool HoldsHint = VRM->hasPreferredPhys(Holder);
      Cost.BrokenHints += Vector ? Vector->Members.size() : HoldsHint;
      Cost.MaxWeight = std::max(Cost.MaxWeight, Other->weight());
      if (!(Cost < Limit))
        return false;
      if (!Urgent && !Vector && !(IsHint && !HoldsHint) &&
          LI.weight() <= Other->weight())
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
  const unsigned Mine = Cascade;

  SmallVector<Register, 8> Holders;
  for (MCPhysReg Alias : Registers.getOverlapping(Reg))
    for (const LiveInterval *Other :
         Matrix->query(LI, Alias).interferingVRegs())
      Holders.push_back(Other->reg());
  for (Register Holder : Holders) {
    // Gone already with another member of its vector.
    if (!VRM->hasPhys(Holder))
      continue;
    SmallVector<Register, 4> Leaving{Holder};
    if (const VectorIntvInfo *Vector = findVector(Holder))
      Leaving = Vector->Members;
    for (Register Member : Leaving) {
      if (!Member || !VRM->hasPhys(Member))
        continue;
      unassign(LIS->getInterval(Member));
      info(Member).Cascade = Mine;
      Evicted.push_back(Member);
    }
  }
  Matrix->invalidateVirtRegs();
}

MCRegister KGPURAGreedy::tryEvict(LiveInterval &LI,
                                  SmallVectorImpl<Register> &Evicted,
                                  EvictionCost Limit) {
  MCRegister Best;
  for (MCPhysReg Reg : getOrder(LI.reg()))
    if (Registers.isAvailable(Reg, *MRI->getRegClass(LI.reg())) &&
        canEvictInterference(LI, Reg, /*IsHint=*/false, Limit))
      Best = Reg;
  if (Best)
    evictInterference(LI, Best, Evicted);
  return Best;
}
