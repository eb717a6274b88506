//===- LatencyState.cpp - Track pending register accesses -----------------===//

#include "CodeGen/Late/Latency/LatencyState.h"
#include "CodeGen/Target/KGPUTargetMachine.h"
#include "Support/Recovery.h"

using namespace llvm;
using namespace llvm::KGPU;

using Need = LatencyDepRequirements;

//===----------------------------------------------------------------------===//
// Between blocks
//===----------------------------------------------------------------------===//

/// Merges the pending accesses of another predecessor. Returns whether that
/// changes \p Deps.
static bool merge(LatencyHandlerRegDeps &Deps,
                  const LatencyHandlerRegDeps &From) {
  // A new entry needs the same type and the same rewritten halves, since an access with a replaced
  // half no longer matters to some aliases. For two matching entries, the merge keeps the stricter
  // answer of both paths: the later cycle, so that less time counts as passed, and only the sync
  // flags that both have waited for. Short and Long on one path and Short on the other leave
  // Short.
  bool Changed = false;
  for (const LatencyHandlerRegDep &S : From) {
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

// Takes the union of both states. It can only add accesses or make them stricter, apart from the
// sync flags of an access, which shrink.
bool LatencyHandlerBlockState::merge(const LatencyHandlerBlockState &From) {
  // Has to come before the unions below: test() looks for bits in From that this state doesn't
  // have yet.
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
    // Both lists are sorted, so the search can go on from the last position. Merging registers 3
    // and 8 into a list with 5 puts 3 before it and 8 at the end. The iterator that emplace
    // returns stays valid if the vector has to grow.
    R = std::lower_bound(
        R, Regs.end(), Reg,
        [](const auto &R, unsigned Number) { return R.first < Number; });
    if (R == Regs.end() || R->first != Reg) {
      R = Regs.emplace(R);
      R->first = Reg;
      Changed = true;
    }
    Changed |= ::merge(R->second, Other);
  }
  return Changed;
}

bool LatencyHandlerBlockState::operator==(
    const LatencyHandlerBlockState &Other) const {
  // The vectors grow on demand, so equal sets can have different sizes. Testing for a difference
  // in both directions ignores the size, which the operator of BitVector would compare.
  auto HaveSameBits = [](const BitVector &A, const BitVector &B) {
    return !A.test(B) && !B.test(A);
  };
  return IsConstRamLocked == Other.IsConstRamLocked && Regs == Other.Regs &&
         HaveSameBits(ConstRegShortSyncs, Other.ConstRegShortSyncs) &&
         HaveSameBits(ConstRegLongSyncs, Other.ConstRegLongSyncs);
}

/// The clock at the start of a block. Accesses in earlier blocks have smaller
/// times.
static constexpr unsigned BlockStart = Need::MAX_CYCLE_LATENCY;

// XC0_0 is the number of elements: Regs ends before the first constant register. Constant
// registers therefore have to be handled before anything indexes Regs.
LatencyHandlerState::LatencyHandlerState(const KGPUTargetMachine &TM)
    : TM(TM), IsKernelModule(TM.CompileOpts.Program.isKernel()), Regs(XC0_0) {}

// Resets the clock and slots and loads the pending accesses of the predecessors. Only registers
// that the last block mentioned need clearing, which keeps this cheap for small blocks.
// HasKnownPreds has to be set before getDeps, which consults it for each register that it sees
// first.
void LatencyHandlerState::startBlock(const LatencyHandlerBlockState &Start,
                                     bool KnowsPreds) {
  Slot = LastShortSync = LastLongSync = LastJoin = 0;
  Clock = BlockStart;
  HasKnownPreds = KnowsPreds;
  for (MCPhysReg Reg : Mentioned) {
    Regs[Reg].Deps.clear();
    Regs[Reg].IsMentioned = false;
  }
  Mentioned.clear();
  // Merges instead of assigning, since getDeps may just have added an unknown access to the list.
  for (const auto &[Reg, R] : Start.Regs)
    merge(getDeps(Reg), R);
  Flow.ConstRegShortSyncs = Start.ConstRegShortSyncs;
  Flow.ConstRegLongSyncs = Start.ConstRegLongSyncs;
  Flow.IsConstRamLocked = Start.IsConstRamLocked;
}

Need LatencyHandlerState::getUnknown(MCRegister Reg) const {
  return HasKnownPreds ? Need() : LatencyCalculator::getMax(UNKNOWN_DST, Reg);
}

// Answers without creating an entry: a register that isn't mentioned yet counts if an unknown path
// could have written it.
bool LatencyHandlerState::hasDeps(MCRegister Reg) const {
  const Register &R = Regs[Reg];
  return !R.Deps.empty() || (!R.IsMentioned && getUnknown(Reg));
}

// Returns the list of a register and, at its first mention in the block, adds the unknown access
// if there is one. That looks like a write at the very end of the predecessor, with no cycle
// passed. Because IsMentioned stays set, the unknown access doesn't come back after a def has
// removed it.
LatencyHandlerRegDeps &LatencyHandlerState::getDeps(MCRegister Reg) {
  Register &R = Regs[Reg];
  if (R.IsMentioned)
    return R.Deps;
  R.IsMentioned = true;
  Mentioned.push_back(Reg);
  if (const Need Unknown = getUnknown(Reg))
    R.Deps.push_back({/*Slot=*/0, BlockStart, UNKNOWN_DST, Unknown});
  return R.Deps;
}

/// Removes accesses that aren't pending any more, and canonicalises the others,
/// so that equal states compare equal.
void LatencyHandlerState::canonicalize(LatencyHandlerRegDeps &Deps) {
  if (Deps.empty())
    return;
  // Unknown accesses belong to one block. A successor whose predecessors aren't known adds its own
  // in getDeps.
  erase_if(Deps, [&](const LatencyHandlerRegDep &D) {
    return D.Type == UNKNOWN_DST || !isPending(D);
  });
  // getSyncs and hasJoined compare the slot with those of this block, so their results have to be
  // stored before the slot becomes 0. The cycle moves to the clock of the next block: with the
  // clock at BlockStart + 10, a write at BlockStart + 8 becomes BlockStart - 2, still two cycles
  // ago. The minimum keeps very old ones at 0 instead of wrapping around.
  for (LatencyHandlerRegDep &D : Deps) {
    D.Syncs = getSyncs(D);
    D.Joined = hasJoined(D);
    D.Slot = 0;
    D.Cycle -= std::min(D.Cycle, Clock - BlockStart);
  }
  sort(Deps, [](const LatencyHandlerRegDep &A, const LatencyHandlerRegDep &B) {
    return std::tie(A.Type, A.Rewritten, A.Joined, A.Syncs, A.Cycle) <
           std::tie(B.Type, B.Rewritten, B.Joined, B.Syncs, B.Cycle);
  });
}

// Moves the lists and bit vectors out, so startBlock has to run before the state is used again.
// The result is sorted by register, as the merge of block states requires.
LatencyHandlerBlockState LatencyHandlerState::finishBlock() {
  SmallVector<MCPhysReg, 32> PendingRegs;
  for (MCPhysReg Reg : Mentioned) {
    canonicalize(Regs[Reg].Deps);
    if (!Regs[Reg].Deps.empty())
      PendingRegs.push_back(Reg);
  }
  sort(PendingRegs, std::less<>());
  LatencyHandlerBlockState End;
  End.Regs.reserve(PendingRegs.size());
  for (MCPhysReg Reg : PendingRegs)
    End.Regs.emplace_back(Reg, std::move(Regs[Reg].Deps));
  End.ConstRegShortSyncs = std::move(Flow.ConstRegShortSyncs);
  End.ConstRegLongSyncs = std::move(Flow.ConstRegLongSyncs);
  End.IsConstRamLocked = Flow.IsConstRamLocked;
  return End;
}

// The times of the callee are relative to BlockStart at its return. Shifting them puts them on the
// clock of the caller: a write two cycles before the return is then two cycles before the current
// clock.
void LatencyHandlerState::returnFrom(LatencyHandlerBlockState Callee) {
  for (auto &[Reg, R] : Callee.Regs) {
    for (LatencyHandlerRegDep &D : R)
      D.Cycle += Clock - BlockStart;
    merge(getDeps(Reg), R);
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

// A flag makes its instruction wait before it starts, so it covers smaller slots only, not the
// accesses of the instruction itself. The instruction at slot 2 finishes at slot 3, so a flag
// recorded there covers it too, and the next one starts at slot 5.
uint8_t LatencyHandlerState::getSyncs(const LatencyHandlerRegDep &D) const {
  return D.Syncs | (D.Slot < LastShortSync ? Need::Short : Need::NoSync) |
         (D.Slot < LastLongSync ? Need::Long : Need::NoSync);
}

// An access stays pending while cycles or sync flags are missing. With a maximum of 3 cycles, it
// is pending after 2 and done after 3, if no flag is outstanding.
bool LatencyHandlerState::isPending(const LatencyHandlerRegDep &D,
                                    unsigned Cycles) const {
  return D.MaxWait.Nops > Clock + Cycles - D.Cycle ||
         D.MaxWait.Syncs & ~getSyncs(D);
}

//===----------------------------------------------------------------------===//
// Constant registers
//===----------------------------------------------------------------------===//

/// Returns the first bit of a constant register, and their number. In kernels,
/// a full register has two bits, since its halves may be read separately.
static std::pair<unsigned, unsigned> getConstBits(MCRegister Reg,
                                                  bool IsKernelModule) {
  // In a kernel, the full register with index 3 has bits 6 and 7, which are also the bits of the
  // halves with indices 6 and 7.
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
    // Relative addressing may reach any constant register, so any pending write counts.
    if (!Access.Reg.isSimpleReg())
      return Pending.any();
    auto [First, Count] = getConstBits(Access.Reg.Reg, IsKernelModule);
    // Bits past the end of the vector were never marked, so the range is cut there.
    unsigned End = std::min(First + Count, Pending.size());
    return First < End && Pending.find_first_in(First, End) >= 0;
  };
  Need Needs;
  if (IsPending(Flow.ConstRegShortSyncs))
    Needs.Syncs |= Need::Short;
  if (IsPending(Flow.ConstRegLongSyncs))
    Needs.Syncs |= Need::Long;
  // A flag waits for all writes of its kind, so this clears their bits, and reading another
  // constant next doesn't ask for the flag again.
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
    // Grows only up to the highest register written, so that blocks without such writes keep empty
    // vectors.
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
// Other registers
//===----------------------------------------------------------------------===//

ArrayRef<KGPURegisterInfo::RegAlias>
LatencyHandlerState::getAliases(MCRegister Reg) const {
  return KGPURegisterInfo::getRegAliasSet(TM, Reg);
}

// Compares an access with the pending ones of a single register, its own or an alias. The mask has
// the halves of PredReg that the access touches.
Need LatencyHandlerState::checkAgainst(MCRegister PredReg, uint8_t AliasMask,
                                       const LatencyAccess &Access) {
  if (!hasDeps(PredReg))
    return {};
  LatencyHandlerRegDeps &Deps = getDeps(PredReg);
  Need Needs;
  for (const LatencyHandlerRegDep &D : Deps) {
    // If all of these halves have been redefined since, the old access doesn't matter: a mask of
    // the low half with the low half rewritten leaves nothing.
    if (!(AliasMask & ~D.Rewritten) || !isPending(D))
      continue;
    Need Between = LatencyCalculator::getBetween(D.Type, PredReg, Access.Type,
                                                 Access.Reg, hasJoined(D));
    // The time since the earlier access and the delay until this one both count towards the wait.
    // If 3 cycles are needed, 1 has passed and the offset is 1, then 1 remains.
    unsigned Passed = Clock - D.Cycle + Access.Offset;
    Between.Nops -= std::min<unsigned>(Between.Nops, Passed);
    Between.Syncs &= ~getSyncs(D);
    // Recorded at once, so that the next entries don't request the same flag.
    recordSyncs(Between.Syncs);
    Needs |= Between;
  }
  // The caller advances the clock only after all checks, so the cycles of this wait are passed
  // explicitly.
  if (Needs)
    erase_if(Deps, [&](const LatencyHandlerRegDep &D) {
      return !isPending(D, Needs.Nops);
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
  // Only recorded accesses of aliases count here. The check of Reg itself has already covered an
  // unknown write.
  for (KGPURegisterInfo::RegAlias A : getAliases(Reg))
    if (!Regs[A.Reg].Deps.empty())
      Needs |= checkAgainst(A.Reg, A.Mask, Access);
  return Needs;
}

/// Removes accesses that a new def of \p Reg replaces. Pending reads are kept,
/// since a later write could still overtake them.
void LatencyHandlerState::clearDeps(MCRegister Reg) {
  auto IsReplaced = [&](const LatencyHandlerRegDep &D) {
    return !LatencyCalculator::isReadDependency(D.Type) || !isPending(D);
  };
  erase_if(getDeps(Reg), IsReplaced);
  for (KGPURegisterInfo::RegAlias A : getAliases(Reg)) {
    // A def of one half only marks that half in the wider register. Once the other half is
    // redefined too, both bits are set and the entry is removed below.
    if (A.Mask == KGPURegisterInfo::RegAlias::NotAPart || !hasDeps(A.Reg))
      continue;
    LatencyHandlerRegDeps &Deps = getDeps(A.Reg);
    for (LatencyHandlerRegDep &D : Deps)
      if (IsReplaced(D))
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
  const Need MaxWait = LatencyCalculator::getMax(Access.Type, Access.Reg);
  // A read that nobody has to wait for leaves no trace, but a def still has to replace older
  // accesses.
  if (!MaxWait && !Access.IsDef)
    return;
  if (Access.IsDef && !Access.IsPartial)
    clearDeps(Reg);
  if (!MaxWait)
    return;
  KCLC_ASSERT(Access.Offset <= Cycles && "cycle <= hiddenCycles");
  // The clock is already past the instruction, so its cycles are taken back. At clock 50, with 3
  // cycles and an offset of 1, the access happens at 48.
  LatencyHandlerRegDep New = {Slot, Clock - (Cycles - Access.Offset),
                              Access.Type, MaxWait};
  LatencyHandlerRegDeps &Deps = getDeps(Reg);
  // Each type has one entry for a register after this. The newer access starts again without any
  // sync flags or rewritten halves.
  auto *Old = find_if(
      Deps, [&](const LatencyHandlerRegDep &D) { return D.Type == New.Type; });
  if (Old == Deps.end())
    Deps.push_back(New);
  else
    *Old = New;
}
