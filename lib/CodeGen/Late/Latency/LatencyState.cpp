//===- LatencyState.cpp - Accesses that are still under way ---------------===//

#include "CodeGen/Late/Latency/LatencyState.h"
#include "CodeGen/Target/KGPUTargetMachine.h"
#include "Support/Recovery.h"

using namespace llvm;
using namespace llvm::KGPU;

using Need = LatencyDepRequirements;

//===----------------------------------------------------------------------===//
// Between blocks
//===----------------------------------------------------------------------===//

bool LatencyHandlerRegDeps::merge(const LatencyHandlerRegDeps &From) {
  bool Changed = From.CheckAliases && !CheckAliases;
  CheckAliases |= From.CheckAliases;
  for (const LatencyHandlerRegDep &S : From.Deps) {
    auto *D = find_if(Deps, [&](const LatencyHandlerRegDep &D) {
      return D.Type == S.Type && D.Rewritten == S.Rewritten;
    });
    if (D == Deps.end()) {
      Deps.push_back(S);
      Changed = true;
      continue;
    }
    const LatencyHandlerRegDep Before = *D;
    D->Slot = std::max(D->Slot, S.Slot);
    D->Cycle = std::max(D->Cycle, S.Cycle);
    D->Syncs &= S.Syncs;
    D->Joined |= S.Joined;
    Changed |= !(*D == Before);
  }
  return Changed;
}

bool LatencyHandlerBlockState::merge(const LatencyHandlerBlockState &From) {
  bool Changed = From.ConstRegShortSyncs.test(ConstRegShortSyncs) ||
                 From.ConstRegLongSyncs.test(ConstRegLongSyncs) ||
                 (From.IsConstRamLocked && !IsConstRamLocked);
  ConstRegShortSyncs |= From.ConstRegShortSyncs;
  ConstRegLongSyncs |= From.ConstRegLongSyncs;
  IsConstRamLocked |= From.IsConstRamLocked;
  if (Regs.empty())
    Regs.reserve(From.Regs.size());
  auto R = Regs.begin();
  for (const auto &[Reg, Other] : From.Regs) {
    R = std::lower_bound(
        R, Regs.end(), Reg,
        [](const auto &R, unsigned Number) { return R.first < Number; });
    if (R == Regs.end() || R->first != Reg) {
      R = Regs.emplace(R);
      R->first = Reg;
      Changed = true;
    }
    Changed |= R->second.merge(Other);
  }
  return Changed;
}

bool LatencyHandlerBlockState::operator==(
    const LatencyHandlerBlockState &Other) const {
  auto HaveSameBits = [](const BitVector &A, const BitVector &B) {
    return !A.test(B) && !B.test(A);
  };
  return IsConstRamLocked == Other.IsConstRamLocked && Regs == Other.Regs &&
         HaveSameBits(ConstRegShortSyncs, Other.ConstRegShortSyncs) &&
         HaveSameBits(ConstRegLongSyncs, Other.ConstRegLongSyncs);
}

/// Accesses of the block before have their places up to here.
static constexpr unsigned BlockStart = Need::MAX_CYCLE_LATENCY;

LatencyHandlerState::LatencyHandlerState(const KGPUTargetMachine &TM)
    : TM(TM), IsKernelModule(KGPUModuleInfo::isModuleCLKernel(
                  TM.CompileOpts.Language, TM.CompileOpts.ShaderType)),
      Regs(XC0_0) {}

void LatencyHandlerState::startBlock(const LatencyHandlerBlockState &Start,
                                     bool IsEntryKnown) {
  Slot = LastShortSync = LastLongSync = LastJoin = 0;
  Clock = BlockStart;
  KnowsEntry = IsEntryKnown;
  for (MCPhysReg Reg : Mentioned) {
    Regs[Reg].Deps.clear();
    Regs[Reg].CheckAliases = Regs[Reg].IsMentioned = false;
  }
  Mentioned.clear();
  for (const auto &[Reg, R] : Start.Regs)
    getDeps(Reg).merge(R);
  Flow.ConstRegShortSyncs = Start.ConstRegShortSyncs;
  Flow.ConstRegLongSyncs = Start.ConstRegLongSyncs;
  Flow.IsConstRamLocked = Start.IsConstRamLocked;
}

bool LatencyHandlerState::mayBeUnknown(MCRegister Reg) const {
  return !KnowsEntry && LatencyCalculator::getMax(UNKNOWN_DST, Reg);
}

LatencyHandlerRegDeps &LatencyHandlerState::getDeps(MCRegister Reg) {
  Register &R = Regs[Reg];
  if (R.IsMentioned)
    return R;
  R.IsMentioned = true;
  Mentioned.push_back(Reg);
  if (mayBeUnknown(Reg))
    R.Deps.push_back({/*Slot=*/0, BlockStart, UNKNOWN_DST});
  return R;
}

// Leaves only what is still pending, in an order that makes equal states equal.
void LatencyHandlerState::settle(MCRegister Reg, LatencyHandlerRegDeps &R) {
  if (R.Deps.empty())
    return;
  erase_if(R.Deps, [&](const LatencyHandlerRegDep &D) {
    return D.Type == UNKNOWN_DST || !isPending(D, Reg);
  });
  for (LatencyHandlerRegDep &D : R.Deps) {
    D.Syncs = getSyncs(D);
    D.Joined = hasJoined(D);
    D.Slot = 0;
    D.Cycle -= std::min(D.Cycle, Clock - BlockStart);
  }
  sort(R.Deps,
       [](const LatencyHandlerRegDep &A, const LatencyHandlerRegDep &B) {
         return std::tie(A.Type, A.Rewritten, A.Joined, A.Syncs, A.Cycle) <
                std::tie(B.Type, B.Rewritten, B.Joined, B.Syncs, B.Cycle);
       });
}

bool LatencyHandlerState::hasPendingAlias(MCRegister Reg) const {
  return any_of(getAliases(Reg), [&](KGPURegisterInfo::RegAlias A) {
    return any_of(Regs[A.Reg].Deps, [&](const LatencyHandlerRegDep &D) {
      return A.Mask & ~D.Rewritten;
    });
  });
}

LatencyHandlerBlockState LatencyHandlerState::finishBlock() {
  for (MCPhysReg Reg : Mentioned) {
    Regs[Reg].CheckAliases = false;
    settle(Reg, Regs[Reg]);
  }
  // Whatever shares storage with a pending register was mentioned with it.
  for (MCPhysReg Reg : Mentioned)
    if (!Regs[Reg].Deps.empty())
      for (KGPURegisterInfo::RegAlias A : getAliases(Reg))
        Regs[A.Reg].CheckAliases = hasPendingAlias(A.Reg);
  SmallVector<MCPhysReg, 32> Left;
  copy_if(Mentioned, std::back_inserter(Left), [&](MCPhysReg Reg) {
    return Regs[Reg].CheckAliases || !Regs[Reg].Deps.empty();
  });
  sort(Left, std::less<>());
  LatencyHandlerBlockState End;
  End.Regs.reserve(Left.size());
  for (MCPhysReg Reg : Left)
    End.Regs.emplace_back(Reg, std::move(Regs[Reg]));
  End.ConstRegShortSyncs = std::move(Flow.ConstRegShortSyncs);
  End.ConstRegLongSyncs = std::move(Flow.ConstRegLongSyncs);
  End.IsConstRamLocked = Flow.IsConstRamLocked;
  return End;
}

void LatencyHandlerState::returnFrom(LatencyHandlerBlockState Callee) {
  for (auto &[Reg, R] : Callee.Regs) {
    for (LatencyHandlerRegDep &D : R.Deps)
      D.Cycle += Clock - BlockStart;
    getDeps(Reg).merge(R);
  }
  recordSyncs(Need::Both);
}

//===----------------------------------------------------------------------===//
// Time and syncs
//===----------------------------------------------------------------------===//

void LatencyHandlerState::recordSyncs(uint8_t Syncs) {
  if (Syncs & Need::Short) {
    LastShortSync = Slot;
    Flow.ConstRegShortSyncs.reset();
  }
  if (Syncs & Need::Long) {
    LastLongSync = Slot;
    Flow.ConstRegLongSyncs.reset();
  }
}

uint8_t LatencyHandlerState::getSyncs(const LatencyHandlerRegDep &D) const {
  return D.Syncs | (D.Slot < LastShortSync ? Need::Short : Need::NoSync) |
         (D.Slot < LastLongSync ? Need::Long : Need::NoSync);
}

// Nops: idle cycles that the clock has not passed yet.
bool LatencyHandlerState::isPending(const LatencyHandlerRegDep &D,
                                    MCRegister Reg, unsigned Nops) const {
  Need Max = LatencyCalculator::getMax(D.Type, Reg);
  return Max.Nops > Clock + Nops - D.Cycle || Max.Syncs & ~getSyncs(D);
}

//===----------------------------------------------------------------------===//
// Constant registers
//===----------------------------------------------------------------------===//

/// The bits of a constant register, as first and number. Kernels may read two
/// halves where one full register was written.
static std::pair<unsigned, unsigned> getConstBits(MCRegister Reg,
                                                  bool IsKernelModule) {
  unsigned Index = getConstIndex(Reg);
  if (IsKernelModule &&
      KGPURegisterInfo::getPhysRegClass(Reg) == &FullCCRegClass)
    return {2 * Index, 2};
  return {Index, 1};
}

Need LatencyHandlerState::checkConst(const LatencyAccess &Access) {
  KCLC_ASSERT(!(Flow.IsConstRamLocked && Access.IsDef) &&
              "const reg writes are not allowed after CONSTANT_RAM_LOCK dep");
  auto IsPending = [&](const BitVector &Pending) {
    if (!Access.Reg.isSimpleReg())
      return Pending.any();
    auto [First, Count] = getConstBits(Access.Reg.Reg, IsKernelModule);
    unsigned End = std::min(First + Count, Pending.size());
    return First < End && Pending.find_first_in(First, End) >= 0;
  };
  Need Needs;
  if (IsPending(Flow.ConstRegShortSyncs))
    Needs.Syncs |= Need::Short;
  if (IsPending(Flow.ConstRegLongSyncs))
    Needs.Syncs |= Need::Long;
  recordSyncs(Needs.Syncs);
  return Needs;
}

void LatencyHandlerState::recordConst(const LatencyAccess &Access) {
  Need Max = LatencyCalculator::getMax(Access.Type, Access.Reg);
  KCLC_ASSERT(!Max.Nops && "constant regs can only have sync dependencies");
  if (!Max)
    return;
  KCLC_ASSERT(Access.IsDef && Access.Reg.isSimpleReg());
  auto [First, Count] = getConstBits(Access.Reg.Reg, IsKernelModule);
  auto Mark = [&, First = First, Count = Count](BitVector &Pending) {
    if (Pending.size() < First + Count)
      Pending.resize(First + Count);
    Pending.set(First, First + Count);
  };
  if (Max.Syncs & Need::Short)
    Mark(Flow.ConstRegShortSyncs);
  if (Max.Syncs & Need::Long)
    Mark(Flow.ConstRegLongSyncs);
}

//===----------------------------------------------------------------------===//
// All others
//===----------------------------------------------------------------------===//

ArrayRef<KGPURegisterInfo::RegAlias>
LatencyHandlerState::getAliases(MCRegister Reg) const {
  return KGPURegisterInfo::getRegAliasSet(TM, Reg);
}

Need LatencyHandlerState::checkAgainst(MCRegister PredReg, uint8_t AliasMask,
                                       const LatencyAccess &Access) {
  if (Regs[PredReg].Deps.empty() &&
      (Regs[PredReg].IsMentioned || !mayBeUnknown(PredReg)))
    return {};
  SmallVectorImpl<LatencyHandlerRegDep> &Deps = getDeps(PredReg).Deps;
  Need Needs;
  for (const LatencyHandlerRegDep &D : Deps) {
    if (!(AliasMask & ~D.Rewritten))
      continue;
    Need Between = LatencyCalculator::getBetween(D.Type, PredReg, Access.Type,
                                                 Access.Reg, hasJoined(D));
    unsigned Passed = Clock - D.Cycle + Access.Offset;
    Between.Nops -= std::min<unsigned>(Between.Nops, Passed);
    Between.Syncs &= ~getSyncs(D);
    recordSyncs(Between.Syncs);
    Needs |= Between;
  }
  if (Needs)
    erase_if(Deps, [&](const LatencyHandlerRegDep &D) {
      return !isPending(D, PredReg, Needs.Nops);
    });
  return Needs;
}

Need LatencyHandlerState::check(const LatencyAccess &Access) {
  if (Access.Reg.isConst())
    return checkConst(Access);
  Need Needs;
  if (Access.Type == CONSTANT_RAM_LOCK && !Flow.IsConstRamLocked) {
    Needs.Syncs = Need::Long;
    recordSyncs(Need::Long);
    Flow.IsConstRamLocked = true;
  }
  MCRegister Reg = Access.Reg.Reg;
  Needs |= checkAgainst(Reg, ~0, Access);
  if (Regs[Reg].CheckAliases)
    for (KGPURegisterInfo::RegAlias A : getAliases(Reg))
      Needs |= checkAgainst(A.Reg, A.Mask, Access);
  return Needs;
}

// A definition takes the place of what was pending. Reads stay until they are
// over: a later write could still overtake them.
void LatencyHandlerState::clearDeps(MCRegister Reg) {
  auto IsReplaced = [&](const LatencyHandlerRegDep &D, MCRegister R) {
    return !LatencyCalculator::isReadDependency(D.Type) || !isPending(D, R);
  };
  erase_if(getDeps(Reg).Deps,
           [&](const LatencyHandlerRegDep &D) { return IsReplaced(D, Reg); });
  for (KGPURegisterInfo::RegAlias A : getAliases(Reg)) {
    if (A.Mask == KGPURegisterInfo::RegAlias::NotAPart)
      continue;
    SmallVectorImpl<LatencyHandlerRegDep> &Deps = getDeps(A.Reg).Deps;
    for (LatencyHandlerRegDep &D : Deps)
      if (IsReplaced(D, A.Reg))
        D.Rewritten |= A.Mask;
    erase_if(Deps, [](const LatencyHandlerRegDep &D) {
      return D.Rewritten == (KGPURegisterInfo::RegAlias::LowHalf |
                             KGPURegisterInfo::RegAlias::HighHalf);
    });
  }
}

void LatencyHandlerState::record(const LatencyAccess &Access, unsigned Cycles) {
  if (Access.Reg.isConst())
    return recordConst(Access);
  MCRegister Reg = Access.Reg.Reg;
  bool MayBePending(LatencyCalculator::getMax(Access.Type, Access.Reg));
  if (!MayBePending && !Access.IsDef)
    return;
  for (KGPURegisterInfo::RegAlias A : getAliases(Reg))
    getDeps(A.Reg).CheckAliases = true;
  if (Access.IsDef && !Access.IsPartial)
    clearDeps(Reg);
  if (!MayBePending)
    return;
  KCLC_ASSERT(Access.Offset <= Cycles && "cycle <= hiddenCycles");
  LatencyHandlerRegDep New = {Slot, Clock - (Cycles - Access.Offset),
                              Access.Type};
  SmallVectorImpl<LatencyHandlerRegDep> &Deps = getDeps(Reg).Deps;
  auto *Old = find_if(
      Deps, [&](const LatencyHandlerRegDep &D) { return D.Type == New.Type; });
  if (Old == Deps.end())
    Deps.push_back(New);
  else
    *Old = New;
}
