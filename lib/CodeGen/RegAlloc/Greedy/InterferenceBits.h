//===- InterferenceBits.h - Bit per slot for interference checks ----------===//
//
// Represents live ranges by one bit for each slot of the function. Allocators
// check each live range for interference in a dozen registers, which takes only
// a few operations with such bits. The bits are valid until instructions are
// inserted or erased.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_REGALLOC_GREEDY_INTERFERENCEBITS_H
#define KCLC_CODEGEN_REGALLOC_GREEDY_INTERFERENCEBITS_H

#include "llvm/ADT/SmallVector.h"
#include "llvm/CodeGen/LiveInterval.h"
#include <vector>

namespace llvm {

/// The slots of a live range as a sparse bit vector: the index and value of
/// each word that isn't 0.
using SlotWords = SmallVector<std::pair<unsigned, uint64_t>, 16>;

/// Numbers the slots of a function consecutively, as slot indexes have gaps.
class SlotBits {
public:
  explicit SlotBits(SlotIndexes &Indexes);
  SlotWords get(const LiveRange &Range) const;

private:
  unsigned getBit(SlotIndex I) const;

  SlotIndex First;
  std::vector<unsigned> Bits; ///< By the distance from the first index.
};

class InterferenceBits {
public:
  void add(const SlotWords &New);
  bool overlaps(const SlotWords &Query) const {
    for (const auto &[Word, Bits] : Query) {
      if (Word >= Words.size())
        return false;
      if (Words[Word] & Bits)
        return true;
    }
    return false;
  }

private:
  SmallVector<uint64_t, 0> Words; ///< Up to the last one that isn't 0.
};

} // namespace llvm

#endif // KCLC_CODEGEN_REGALLOC_GREEDY_INTERFERENCEBITS_H
