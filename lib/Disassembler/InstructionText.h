//===- InstructionText.h - How words become text ----------------*- C++ -*-===//
//
// The compiled form of tables/assembly.txt.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_DISASSEMBLER_INSTRUCTIONTEXT_H
#define KCLC_DISASSEMBLER_INSTRUCTIONTEXT_H

#include "Support/BitField.h"

namespace disassembler {

constexpr BitField NoField{0, 0};

/// A field, or the low part of a number whose high part is another field.
struct Value {
  BitField High = NoField, Low = NoField;
  constexpr uint64_t get(uint64_t Word) const {
    return High.get(Word) << Low.Width | Low.get(Word);
  }
  constexpr unsigned getWidth() const { return High.Width + Low.Width; }
};

/// Whether a register is a full one. Fields with an odd value turn it around.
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
    Word,          ///< one of the words in a list, by number
    Number,        ///< unsigned
    Part,          ///< other pieces
    If,            ///< the pieces behind belong to this number only
    IfNot,         ///< or to all others
    ForGeneration, ///< the same, with a generation for the number
    ForOthers,
    // Operands.
    Signed,
    Count,    ///< one more than the number
    Offset,   ///< signed, behind a base register; nothing if 0
    Plus,     ///< the same, unsigned
    Float,    ///< a literal's bits
    Register, ///< general and uniform registers, and the special ones
    Constant,
    Target,  ///< of rendering
    Moved,   ///< the destination of a move, which a0 may index
    Value,   ///< the source of a move
    Operand, ///< the same where other operands leave it 12 bits
    Source,  ///< of a two-source or EFU instruction
    Third,   ///< of a three-source instruction
    Bits,    ///< the same where numbers replace constant registers
    Datum,   ///< what a load or store moves
    Texel,   ///< source 1 of a texture instruction
    Mask     ///< the components that are written
  };
  Kind K;
  /// The number to compare with; the length of a text; the pieces of a part.
  uint8_t Argument = 0;
  /// The first character; the first piece of a part; the pieces under a
  /// condition.
  uint16_t Index = 0;
  disassembler::Value V = {};
  disassembler::Width W = {};
};

/// The words that have a text: those that agree with Match in the bits of Mask
/// and have the same number in both fields.
struct Row {
  uint64_t Mask, Match;
  BitField Same[2];
  uint8_t FirstGeneration, LastGeneration;
  uint8_t NumPieces;
  uint16_t FirstPiece;
};

/// An instruction class: its rows, and the flags in front of all mnemonics.
struct Class {
  uint16_t FirstRow, EndRow;
  uint8_t NumPieces;
  uint16_t FirstPiece;
};

} // namespace disassembler

#endif // KCLC_DISASSEMBLER_INSTRUCTIONTEXT_H
