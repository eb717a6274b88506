//===- Timing.cpp ---------------------------------------------------------===//

#include "Timing.h"

using namespace model;

CycleCounts &CycleCounts::operator+=(const CycleCounts &Other) {
  Waves += Other.Waves;
  Work += Other.Work;
  Nops += Other.Nops;
  ShortWaits += Other.ShortWaits;
  ShortStall += Other.ShortStall;
  LongWaits += Other.LongWaits;
  LongStall += Other.LongStall;
  MemoryAccesses += Other.MemoryAccesses;
  return *this;
}

void Timing::begin(const Instruction &I) {
  auto Wait = [&](uint64_t Ready, uint64_t &Waits, uint64_t &Stall) {
    if (Ready <= now())
      return;
    ++Waits;
    Stall += Ready - now();
  };
  if (I.ShortSync)
    Wait(ShortReady, Counts.ShortWaits, Counts.ShortStall);
  if (I.LongSync)
    Wait(LongReady, Counts.LongWaits, Counts.LongStall);
}

/// The registers that an access reads are free when the memory unit has taken
/// them, long before a result arrives.
void Timing::access(Unit U) {
  ++Counts.MemoryAccesses;
  ++Counts.Work;
  MemoryUnitFree = std::max(now(), MemoryUnitFree) + CyclesPerAccess;
  ShortReady = std::max(ShortReady, MemoryUnitFree);
  switch (U) {
  case Unit::Local:
    ShortReady = std::max(ShortReady, MemoryUnitFree + Latency.Local);
    return;
  case Unit::Texture:
    LongReady = std::max(LongReady, MemoryUnitFree + Latency.Texture);
    return;
  default:
    LongReady = std::max(LongReady, MemoryUnitFree + Latency.Memory);
    return;
  }
}

void Timing::end(const Instruction &I, Unit U, unsigned Cycles) {
  if (I.Kind == Class::Memory || I.Kind == Class::Texture)
    return access(U);
  if (I.Code == Op::Nop) {
    Counts.Nops += Cycles;
    return;
  }
  if (I.Kind == Class::EFU) {
    Counts.Work += 1 + I.Repeat;
    ShortReady = std::max(ShortReady, now() + Latency.EFU);
    return;
  }
  // Calls come with idle cycles that no instruction can fill.
  const unsigned Idle = I.Kind == Class::Flow ? 0 : I.Nops;
  Counts.Work += std::max(Cycles - Idle, 1u);
  Counts.Nops += Idle;
  // The scalar unit runs beside the ALU.
  if (U == Unit::Scalar)
    ShortReady = std::max(ShortReady, now() + 4);
}
