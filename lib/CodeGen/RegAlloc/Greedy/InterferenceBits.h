//===- InterferenceBits.h - When a register is taken, in bits ---*- C++ -*-===//
//
// Allocators ask for every value and a dozen registers whether they meet. One
// bit for each slot of the function answers that in a few steps, as long as no
// instruction comes or goes.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_REGALLOC_GREEDY_INTERFERENCEBITS_H
#define KCLC_CODEGEN_REGALLOC_GREEDY_INTERFERENCEBITS_H

#include "llvm/ADT/SmallVector.h"
#include "llvm/CodeGen/LiveInterval.h"
#include <vector>

namespace llvm {

/// Slots in which a value lives: the words of a bit vector that are not 0.
using SlotWords = SmallVector<std::pair<unsigned, uint64_t>, 16>;

/// Numbers the slots of a function without the gaps that their indexes have.
class SlotBits {
public:
  explicit SlotBits(SlotIndexes &Indexes);
  SlotWords get(const LiveRange &Range) const;

private:
  unsigned getBit(SlotIndex I) const;

  SlotIndex First;
  std::vector<unsigned> Bits; ///< By distances from the first index.
};

class InterferenceBits {
public:
  void add(const SlotWords &New);
  bool overlaps(const SlotWords &Others) const {
    for (const auto &[Word, Bits] : Others) {
      if (Word >= Words.size())
        return false;
      if (Words[Word] & Bits)
        return true;
    }
    return false;
  }

private:
  SmallVector<uint64_t, 0> Words; ///< Up to the last one that was ever taken.
};

} // namespace llvm

#endif // KCLC_CODEGEN_REGALLOC_GREEDY_INTERFERENCEBITS_H
