//===- BitField.h - Named fields of packed 64-bit words ---------*- C++ -*-===//
//
// Instruction words and modifier words are integers, whose fields are declared
// in one place. Fields may overlap, since the meaning of bits can depend on the
// instruction.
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
  /// The bits of the field in the word.
  constexpr uint64_t mask() const { return max() << First; }
  constexpr uint64_t get(uint64_t Word) const { return Word >> First & max(); }
  /// A word with \p Value in this field, and zeros in all others.
  constexpr uint64_t of(uint64_t Value) const {
    return Value << First & mask();
  }
  /// It is an internal error if \p Value doesn't fit, since it would change
  /// other fields.
  void set(uint64_t &Word, uint64_t Value) const {
    KCLC_ASSERT(Value <= max() && "value does not fit into its field");
    Word = (Word & ~mask()) | Value << First;
  }
};

#endif // KCLC_SUPPORT_BITFIELD_H
