//===- InstructionText.h - Types of the disassembler's tables ---*- C++ -*-===//
//
// The tables are generated from tables/assembly.txt.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_DISASSEMBLER_INSTRUCTIONTEXT_H
#define KCLC_DISASSEMBLER_INSTRUCTIONTEXT_H

#include "Support/BitField.h"

namespace disassembler {

constexpr BitField NoField{0, 0};

/// A field of the instruction word, or a number in two fields.
struct Value {
  BitField High = NoField, Low = NoField;
  constexpr uint64_t get(uint64_t Word) const {
    return High.get(Word) << Low.Width | Low.get(Word);
  }
  constexpr unsigned getWidth() const { return High.Width + Low.Width; }
};

/// The precision of a register. An odd value in one of the fields inverts it.
struct Width {
  bool Full = false;
  BitField First = NoField, Second = NoField;
  constexpr bool isFull(uint64_t Word) const {
    return (Full ^ First.get(Word) ^ Second.get(Word)) & 1;
  }
};

struct Piece {
  enum Kind : uint8_t {
    Text,
    Word,          ///< An entry of a list of words.
    Number,        ///< An unsigned integer.
    Part,          ///< Other pieces, which several texts share.
    If,            ///< Skips Index pieces unless V is Argument.
    IfNot,         ///< Skips Index pieces if V is Argument.
    ForGeneration, ///< The same for the generation instead of V.
    ForOthers,
    // Operands.
    Signed,
    Count,    ///< The value plus 1.
    Offset,   ///< A signed offset after a base register, unless it is 0.
    Plus,     ///< An unsigned offset.
    Float,    ///< The bits of a float.
    Register, ///< A general, uniform or special register.
    Constant,
    Target,  ///< A render target.
    Moved,   ///< Destination of a move; a0 may index it.
    Value,   ///< Source of a move.
    Operand, ///< A register in 12 bits, perhaps relative.
    Source,  ///< Source of a two-source or EFU instruction.
    Third,   ///< Source of a three-source instruction.
    Bits,    ///< A register or an immediate mask.
    Datum,   ///< Data register of a load or store.
    Texel,   ///< Source 1 of a texture instruction.
    Mask     ///< A write mask.
  };
  Kind K;
  /// The value to compare with, the length of a text, or the number of shared
  /// pieces.
  uint8_t Argument = 0;
  /// The first character, the first shared piece, or the number of pieces to
  /// skip.
  uint16_t Index = 0;
  disassembler::Value V = {};
  disassembler::Width W = {};
};

/// Matches words that equal Match in the bits of Mask and have the same value
/// in both fields of Same.
struct Row {
  uint64_t Mask, Match;
  BitField Same[2];
  uint8_t FirstGeneration, LastGeneration;
  uint8_t NumPieces;
  uint16_t FirstPiece;
};

/// An instruction class: its rows, and the pieces for the prefixes before every
/// mnemonic.
struct Class {
  uint16_t FirstRow, EndRow;
  uint8_t NumPieces;
  uint16_t FirstPiece;
};

} // namespace disassembler

#endif // KCLC_DISASSEMBLER_INSTRUCTIONTEXT_H
