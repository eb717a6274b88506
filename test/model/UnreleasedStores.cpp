//===- UnreleasedStores.cpp - Detect loads that need a fence --------------===//

#include "UnreleasedStores.h"
#include "llvm/Support/Format.h"

using namespace model;

static uintptr_t getWord(const uint8_t *Memory) {
  return uintptr_t(Memory) / 4;
}

void UnreleasedStores::store(const uint8_t *To, const void *Wave,
                             uint32_t Position) {
  if (Report)
    Stores[getWord(To)] = {Wave, Fences[Wave], Position};
}

void UnreleasedStores::load(const uint8_t *From, const void *Wave,
                            uint32_t Position) {
  const auto Found = Report ? Stores.find(getWord(From)) : Stores.end();
  if (Found == Stores.end())
    return;
  const Store &Last = Found->second;
  if (Last.Wave != Wave && Last.Fences == Fences[Last.Wave] &&
      Reported.insert({Position, Last.Position}).second)
    *Report << llvm::format_hex(8 * Position, 6) << " loads a value that "
            << llvm::format_hex(8 * Last.Position, 6)
            << " has stored in another wave without a fence\n";
}

void UnreleasedStores::forget(const uint8_t *Word) {
  if (Report)
    Stores.erase(getWord(Word));
}

void UnreleasedStores::release(const void *Wave) {
  if (Report)
    ++Fences[Wave];
}
