//===- Hazards.cpp - Detect missing waits ---------------------------------===//

#include "Hazards.h"
#include "llvm/ADT/STLExtras.h"

using namespace model;

namespace {
/// The required wait between two accesses to the same register.
struct Wait {
  unsigned Cycles = 0;
  bool Short = false;
  bool Long = false;
};
constexpr Wait None, Short{0, true, false}, Long{0, false, true},
    Both{0, true, true};
constexpr Wait cycles(unsigned N) { return {N, false, false}; }
} // namespace

static Wait afterALUWrite(Slots Before, Unit Next, bool NextWrites, Slots After,
                          bool JoinedWithDelay) {
  if (Before.Uniform)
    return Short;
  bool Slow = Before.Special || Before.Count != After.Count;
  switch (Next) {
  case Unit::ALU:
    return NextWrites ? None : cycles(Slow ? 7 : 4);
  case Unit::Addend:
    return cycles(Slow ? 7 : JoinedWithDelay ? 4 : 2);
  case Unit::Scalar:
    return Before.Special ? cycles(7) : Short;
  default:
    return cycles(7);
  }
}

/// Returns the wait after a write by \p By.
static Wait afterWrite(Unit By, Slots Before, Unit Next, bool NextWrites,
                       Slots After, bool JoinedWithDelay) {
  switch (By) {
  case Unit::ALU:
  case Unit::Addend:
    return afterALUWrite(Before, Next, NextWrites, After, JoinedWithDelay);
  case Unit::Scalar:
    if (Next != Unit::Scalar)
      return Short;
    return NextWrites ? None : Before.Special ? Short : cycles(2);
  case Unit::EFU:
  case Unit::Local:
    return Short;
  case Unit::Texture:
    return Next == Unit::Texture && NextWrites ? None : Long;
  case Unit::Ray:
    return Long;
  case Unit::Memory:
    if (Next == Unit::Memory && NextWrites)
      return Before.Uniform ? Short : None;
    return Before.Uniform ? Both : Long;
  case Unit::Generic:
    if (NextWrites && (Next == Unit::Generic || Next == Unit::Local))
      return Long;
    return NextWrites && Next == Unit::Memory ? Short : Both;
  case Unit::Flow:
    return None;
  }
  llvm_unreachable("unit");
}

/// Returns the wait between a read by \p By and a write.
static Wait afterRead(Unit By, Slots Before, Unit Next) {
  switch (By) {
  case Unit::ALU:
  case Unit::Addend:
  case Unit::Flow:
    return None;
  case Unit::Scalar:
    return Next == Unit::Scalar && !Before.Special ? None : Short;
  case Unit::EFU:
  case Unit::Texture:
  case Unit::Generic:
    return Next == By ? None : Short;
  case Unit::Ray:
    return Next == By ? None : Long;
  case Unit::Memory:
    if (Next == Unit::Ray)
      return None;
    LLVM_FALLTHROUGH;
  case Unit::Local:
    return Next == By || Next == Unit::Generic ? None : Short;
  }
  llvm_unreachable("unit");
}

static bool overlap(Slots A, Slots B) {
  return A.First < B.First + B.Count && B.First < A.First + A.Count;
}

Hazards::Hazards(const HazardTraits &Traits) : Traits(Traits) {}

void Hazards::recount() {
  std::fill(std::begin(NumPending), std::end(NumPending), 0);
  for (const Access &A : Pending)
    for (unsigned S = 0; S < A.Where.Count; ++S)
      NumPending[A.Where.First + S] = 1;
}

void Hazards::begin(const Instruction &I, LaneMask Active) {
  if (I.JoinPoint)
    LastJoin = Clock;
  if (!I.ShortSync && !I.LongSync)
    return;
  for (Access &A : Pending) {
    if (I.ShortSync)
      A.NeedShort &= ~Active;
    if (I.LongSync)
      A.NeedLong &= ~Active;
  }
  if (I.ShortSync)
    StoresShort &= ~Active;
  if (I.LongSync)
    StoresLong &= ~Active;
  llvm::erase_if(Pending,
                 [](const Access &A) { return !A.NeedShort && !A.NeedLong; });
  recount();
}

const char *Hazards::check(Unit U, bool IsWrite, Slots S, unsigned Cycle,
                           LaneMask Active) const {
  bool MustWait = false;
  for (unsigned N = 0; N < S.Count; ++N) {
    const Written &W = Last[S.First + N];
    if (W.Lanes & Active) {
      Slots Before = S;
      Before.Count = W.Count;
      Wait Needed = afterWrite(W.By, Before, U, IsWrite, S,
                               Traits.JoinDelaysAddend && LastJoin > W.Cycle);
      if (Clock + Cycle < W.Cycle + Needed.Cycles)
        return "too few cycles after it was written";
    }
    MustWait |= NumPending[S.First + N];
  }
  if (!MustWait)
    return nullptr;
  for (const Access &A : Pending) {
    if (!overlap(A.Where, S) || (!A.IsWrite && !IsWrite))
      continue;
    Wait Needed = A.IsWrite ? afterWrite(A.By, A.Where, U, IsWrite, S, false)
                            : afterRead(A.By, A.Where, U);
    if (Needed.Short && A.NeedShort & Active)
      return A.IsWrite ? "without (ss) after it was written"
                       : "without (ss) after it was read";
    if (Needed.Long && A.NeedLong & Active)
      return A.IsWrite ? "without (sy) after it was written"
                       : "without (sy) after it was read";
  }
  return nullptr;
}

void Hazards::add(Unit U, bool IsWrite, Slots S, LaneMask Active) {
  bool NeedShort = false, NeedLong = false;
  switch (U) {
  case Unit::ALU:
  case Unit::Addend:
    NeedShort = IsWrite && S.Uniform;
    break;
  case Unit::Flow:
    break;
  case Unit::Scalar:
  case Unit::EFU:
  case Unit::Local:
    NeedShort = true;
    break;
  case Unit::Texture:
    NeedLong = IsWrite;
    NeedShort = !IsWrite;
    break;
  case Unit::Ray:
    NeedLong = true;
    break;
  case Unit::Memory:
    NeedLong = IsWrite;
    NeedShort = !IsWrite || S.Uniform;
    break;
  case Unit::Generic:
    NeedLong = IsWrite;
    NeedShort = true;
    break;
  }
  if (!NeedShort && !NeedLong)
    return;
  // The same access may already be pending, as in a loop without waits.
  for (Access &A : Pending)
    if (A.By == U && A.IsWrite == IsWrite && A.Where.First == S.First &&
        A.Where.Count == S.Count) {
      A.NeedShort |= NeedShort ? Active : 0;
      A.NeedLong |= NeedLong ? Active : 0;
      return;
    }
  Pending.push_back(
      {U, IsWrite, S, NeedShort ? Active : 0, NeedLong ? Active : 0});
  for (unsigned N = 0; N < S.Count; ++N)
    NumPending[S.First + N] = 1;
}

const char *Hazards::read(Unit U, Slots S, unsigned Cycle, LaneMask Active) {
  if (const char *Missing = check(U, false, S, Cycle, Active))
    return Missing;
  add(U, false, S, Active);
  return nullptr;
}

const char *Hazards::write(Unit U, Slots S, unsigned Cycle, LaneMask Active) {
  if (const char *Missing = check(U, true, S, Cycle, Active))
    return Missing;
  // Previous writes are overwritten, so no wait for them is needed any more.
  for (Access &A : Pending)
    if (A.IsWrite && A.Where.First >= S.First &&
        A.Where.First + A.Where.Count <= S.First + S.Count) {
      A.NeedShort &= ~Active;
      A.NeedLong &= ~Active;
    }
  bool IsALU = U == Unit::ALU || U == Unit::Addend || U == Unit::Scalar;
  for (unsigned N = 0; N < S.Count; ++N) {
    Written &W = Last[S.First + N];
    // The scalar unit is one cycle ahead of the ALU, and executes all
    // repetitions in the same cycle.
    if (IsALU)
      W = {U == Unit::Scalar ? Clock - 1 : Clock + Cycle, Active, U, S.Count};
    else
      W.Lanes &= ~Active;
  }
  add(U, true, S, Active);
  return nullptr;
}

void Hazards::store(Unit U, LaneMask Active) {
  if (U != Unit::Memory)
    StoresShort |= Active;
  if (U != Unit::Local)
    StoresLong |= Active;
}

const char *Hazards::barrier(LaneMask Active) const {
  if (StoresShort & Active)
    return "a barrier without (ss) after a store";
  if (StoresLong & Active)
    return "a barrier without (sy) after a store";
  return nullptr;
}
