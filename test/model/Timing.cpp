//===- Timing.cpp - Estimate the cycles of a wave -------------------------===//

#include "Timing.h"

using namespace model;

CycleCounts::Share &CycleCounts::Share::operator+=(const Share &Other) {
  Busy += Other.Busy;
  Stall += Other.Stall;
  MemoryAccesses += Other.MemoryAccesses;
  return *this;
}

CycleCounts &CycleCounts::operator+=(const CycleCounts &Other) {
  Waves += Other.Waves;
  WorkItems += Other.WorkItems;
  Writers += Other.Writers;
  Work += Other.Work;
  Nops += Other.Nops;
  ShortWaits += Other.ShortWaits;
  ShortStall += Other.ShortStall;
  LongWaits += Other.LongWaits;
  LongStall += Other.LongStall;
  MemoryAccesses += Other.MemoryAccesses;
  Shares.resize(std::max(Shares.size(), Other.Shares.size()));
  for (size_t N = 0; N < Other.Shares.size(); ++N)
    Shares[N] += Other.Shares[N];
  return *this;
}

void Timing::begin(const Instruction &I, uint32_t At) {
  Position = At;
  if (Counts.Shares.size() <= At)
    Counts.Shares.resize(At + 1);
  auto Wait = [&](const Arrival &Ready, uint64_t &Waits, uint64_t &Stall) {
    if (Ready.Time <= now())
      return;
    ++Waits;
    Counts.Shares[Ready.Position].Stall += Ready.Time - now();
    Stall += Ready.Time - now();
  };
  if (I.ShortSync)
    Wait(ShortReady, Counts.ShortWaits, Counts.ShortStall);
  if (I.LongSync)
    Wait(LongReady, Counts.LongWaits, Counts.LongStall);
}

void Timing::continueFrom(const Timing &Previous) {
  const auto Remaining = [&](uint64_t Time) {
    return Time - std::min(Time, Previous.now());
  };
  ShortReady.Time = Remaining(Previous.ShortReady.Time);
  LongReady.Time = Remaining(Previous.LongReady.Time);
  MemoryUnitFree = Remaining(Previous.MemoryUnitFree);
}

/// Delays \p What to \p Time if that is later.
void Timing::expect(Arrival &What, uint64_t Time) {
  if (What.Time < Time)
    What = {Time, Position};
}

/// Memory accesses read their registers long before the result is available:
/// (ss) waits until these can be overwritten.
void Timing::access(Unit U) {
  ++Counts.MemoryAccesses;
  ++Counts.Shares[Position].MemoryAccesses;
  ++Counts.Work;
  MemoryUnitFree = std::max(now(), MemoryUnitFree) + CyclesPerAccess;
  expect(ShortReady, MemoryUnitFree);
  switch (U) {
  case Unit::Local:
    expect(ShortReady, MemoryUnitFree + Latency.Local);
    return;
  case Unit::Texture:
    expect(LongReady, MemoryUnitFree + Latency.Texture);
    return;
  default:
    expect(LongReady, MemoryUnitFree + Latency.Memory);
    return;
  }
}

void Timing::end(const Instruction &I, Unit U, unsigned Cycles) {
  const uint64_t Before = Counts.busy();
  spend(I, U, Cycles);
  Counts.Shares[Position].Busy += Counts.busy() - Before;
}

void Timing::spend(const Instruction &I, Unit U, unsigned Cycles) {
  if (I.Kind == Class::Memory || I.Kind == Class::Texture)
    return access(U);
  if (I.Code == Op::Nop) {
    Counts.Nops += Cycles;
    return;
  }
  if (I.Kind == Class::EFU) {
    Counts.Work += 1 + I.Repeat;
    expect(ShortReady, now() + Latency.EFU);
    return;
  }
  // The idle cycles of calls can't be filled, so they count as work.
  const unsigned Idle = I.Kind == Class::Flow ? 0 : I.Nops;
  Counts.Work += std::max(Cycles - Idle, 1u);
  Counts.Nops += Idle;
  // The scalar unit works concurrently with the ALU.
  if (U == Unit::Scalar)
    expect(ShortReady, now() + 4);
}
