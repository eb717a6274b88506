//===- UnreleasedStores.h - Detect loads that need a fence ------*- C++ -*-===//
//
// In the model, stores are immediately visible to all waves. A GPU has caches:
// a load may not return a value that another wave has stored, but not yet
// released with a fence. This class reports such loads.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_MODEL_UNRELEASEDSTORES_H
#define KCLC_MODEL_UNRELEASEDSTORES_H

#include "llvm/Support/raw_ostream.h"
#include <set>
#include <unordered_map>

namespace model {

/// Tracks the last store to each word of global memory if there is a \p Report.
class UnreleasedStores {
public:
  /// Prints each pair of a load and a store to \p Report once.
  explicit UnreleasedStores(llvm::raw_ostream *Report = nullptr)
      : Report(Report) {}

  void store(const uint8_t *To, const void *Wave, uint32_t Position);
  void load(const uint8_t *From, const void *Wave, uint32_t Position);
  void forget(const uint8_t *Word);
  /// Has to be called when \p Wave executes a fence.
  void release(const void *Wave);

private:
  llvm::raw_ostream *Report;
  struct Store {
    const void *Wave;
    unsigned Fences; ///< Fences of the wave before the store.
    uint32_t Position;
  };
  std::unordered_map<uintptr_t, Store> Stores;
  std::unordered_map<const void *, unsigned> Fences;
  std::set<std::pair<uint32_t, uint32_t>> Reported;
};

} // namespace model

#endif // KCLC_MODEL_UNRELEASEDSTORES_H
