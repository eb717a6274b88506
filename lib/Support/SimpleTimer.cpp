//===- SimpleTimer.cpp - Wall-clock stopwatches of the compile phases -----===//

#include "Support/SimpleTimer.h"
#include <atomic>
#include <chrono>

using namespace llvm;

namespace {
struct Timer {
  std::atomic<uint64_t> Accumulated{0};
  std::atomic<bool> Enabled{false};
};
Timer Timers[SimpleTimer::NumTimers];
// Each thread times its own phases, so that two compiles do not mix up.
thread_local uint64_t Started[SimpleTimer::NumTimers];

uint64_t now() {
  using namespace std::chrono;
  return duration_cast<microseconds>(system_clock::now().time_since_epoch())
      .count();
}
} // namespace

void SimpleTimer::resetAllTimers() {
  for (Timer &T : Timers)
    T.Accumulated = 0;
}

void SimpleTimer::startTimer(uint32_t Id) {
  if (Timers[Id].Enabled)
    Started[Id] = now();
}

void SimpleTimer::endTimer(uint32_t Id) {
  if (Timers[Id].Enabled)
    Timers[Id].Accumulated += now() - Started[Id];
}

void SimpleTimer::enableTimer(uint32_t Id) { Timers[Id].Enabled = true; }
void SimpleTimer::disableTimer(uint32_t Id) { Timers[Id].Enabled = false; }
uint64_t SimpleTimer::getMicroseconds(uint32_t Id) {
  return Timers[Id].Accumulated;
}
