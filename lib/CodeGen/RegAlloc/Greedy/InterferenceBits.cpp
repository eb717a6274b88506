//===- InterferenceBits.cpp - Bit per slot for interference checks --------===//

#include "CodeGen/RegAlloc/Greedy/InterferenceBits.h"
#include "llvm/Support/MathExtras.h"

using namespace llvm;

/// The indexes of instructions are multiples of this.
static constexpr unsigned SlotsPerIndex = SlotIndex::InstrDist / 4;
static constexpr unsigned BitsPerWord = 64;

// Bits has an entry for each multiple of SlotsPerIndex up to Last, so a lookup needs no search.
// Entries in the gaps stay 0 and mean nothing.
SlotBits::SlotBits(SlotIndexes &Indexes) : First(Indexes.getZeroIndex()) {
  const SlotIndex Last = Indexes.getLastIndex();
  Bits.resize(First.distance(Last) / SlotsPerIndex + 1);
  unsigned Bit = 0;
  for (SlotIndex I = First; I != Last; I = I.getNextIndex())
    Bits[First.distance(I) / SlotsPerIndex] = SlotsPerIndex * Bit++;
  Bits.back() = SlotsPerIndex * Bit;
}

unsigned SlotBits::getBit(SlotIndex I) const {
  const unsigned Distance = First.distance(I);
  // With 4 slots per index and indexes at distances 0, 16 and 48, Bits[12] is 8, so distance 50
  // gives bit 8 + 2 = 10.
  return Bits[Distance / SlotsPerIndex] + Distance % SlotsPerIndex;
}

SlotWords SlotBits::get(const LiveRange &Range) const {
  SlotWords Words;
  for (const LiveRange::Segment &S : Range) {
    const unsigned End = getBit(S.end);
    // Splits the half-open segment at word borders: bits 60 to 70 become 4 ones shifted by 60 in
    // word 0 and 6 unshifted ones in word 1.
    for (unsigned Bit = getBit(S.start), Next; Bit < End; Bit = Next) {
      const unsigned Word = Bit / BitsPerWord;
      Next = std::min(End, (Word + 1) * BitsPerWord);
      // The previous segment may have ended in the same word.
      if (Words.empty() || Words.back().first != Word)
        Words.push_back({Word, 0});
      Words.back().second |= maskTrailingOnes<uint64_t>(Next - Bit)
                             << Bit % BitsPerWord;
    }
  }
  return Words;
}

void InterferenceBits::add(const SlotWords &New) {
  // Words are in ascending order, so the last one tells the size needed.
  if (!New.empty() && New.back().first >= Words.size())
    Words.resize(New.back().first + 1);
  for (const auto &[Word, Bits] : New)
    Words[Word] |= Bits;
}
