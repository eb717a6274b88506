//===- UnreleasedStores.h - Loads that come too early -----------*- C++ -*-===//
//
// The machine has one memory, in which a wave sees at once what others store. A
// GPU has caches: there a wave may miss what another one has stored and not yet
// released by a fence.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_MODEL_UNRELEASEDSTORES_H
#define KCLC_MODEL_UNRELEASEDSTORES_H

#include "llvm/Support/raw_ostream.h"
#include <set>
#include <unordered_map>

namespace model {

/// Keeps account of the words of global memory if somebody wants a report.
class UnreleasedStores {
public:
  /// Each pair of a load and a store goes to \p Report once, by their
  /// addresses.
  explicit UnreleasedStores(llvm::raw_ostream *Report = nullptr)
      : Report(Report) {}

  void store(const uint8_t *To, const void *Wave, uint32_t Position);
  void load(const uint8_t *From, const void *Wave, uint32_t Position);
  void forget(const uint8_t *Word);
  /// \p Wave has passed a fence.
  void release(const void *Wave);

private:
  llvm::raw_ostream *Report;
  struct Store {
    const void *Wave;
    unsigned Fences; // that the wave had passed
    uint32_t Position;
  };
  std::unordered_map<uintptr_t, Store> Stores;
  std::unordered_map<const void *, unsigned> Fences;
  std::set<std::pair<uint32_t, uint32_t>> Reported;
};

} // namespace model

#endif // KCLC_MODEL_UNRELEASEDSTORES_H
