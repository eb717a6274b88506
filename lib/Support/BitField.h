//===- BitField.h - Named fields of packed 64-bit words -------------------===//
//
// Instruction words and modifier words are plain numbers whose fields are named
// once, beside each other. Fields may overlap: what some bits mean can depend
// on the instruction.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_SUPPORT_BITFIELD_H
#define KCLC_SUPPORT_BITFIELD_H

#include "Support/Recovery.h"
#include <cstdint>

struct BitField {
  uint8_t First;
  uint8_t Width = 1; ///< below 64

  constexpr uint64_t max() const { return (uint64_t(1) << Width) - 1; }
  /// The field's bits at their place, for tests of several at once.
  constexpr uint64_t mask() const { return max() << First; }
  constexpr uint64_t get(uint64_t Word) const { return Word >> First & max(); }
  /// The word that has this value here and nothing else.
  constexpr uint64_t of(uint64_t Value) const {
    return Value << First & mask();
  }
  /// A value that does not fit is an internal error: it would change the
  /// fields beside this one.
  void set(uint64_t &Word, uint64_t Value) const {
    KCLC_ASSERT(Value <= max() && "value does not fit into its field");
    Word = (Word & ~mask()) | Value << First;
  }
};

#endif // KCLC_SUPPORT_BITFIELD_H
