//===- Syntax.h - Syntax tree of assembly text ------------------*- C++ -*-===//
//
// A list of labels and instructions in source order. The names refer to the
// text.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_ASSEMBLY_TEXT_SYNTAX_H
#define KCLC_ASSEMBLY_TEXT_SYNTAX_H

#include "Assembly/Diagnostics.h"
#include "Assembly/Text/Vocabulary.h"
#include "llvm/ADT/SmallVector.h"
#include <variant>

namespace llvm {
namespace KGPU {
namespace Asm {

template <class T> struct Token {
  T Value = {};
  TextSpan Span;
};

/// Creates the value of \p Value and returns it.
template <class T> T &engage(Optional<T> &Value) {
  Value.emplace();
  return *Value;
}

/// A register without a component (r5), with one (r5.x) or with a swizzle of
/// several letters (r5.xy).
struct AsmRegister {
  AsmRegisterType Type = AsmRegisterType::R;
  int32_t Index = 0;
  Optional<Token<unsigned>> Component;
  Optional<Token<StringRef>> Swizzle;
  StringRef Name; ///< Without component and swizzle.
};

/// Relative addressing: r<a0 + 4>
struct AsmRelativeRegister {
  AsmRegisterType Type = AsmRegisterType::R;
  Optional<Token<AsmRegister>> IndexRegister;
  Optional<Token<int64_t>> Offset;
  Optional<Token<unsigned>> Component;
};

/// An address: g[r1.x + (r2.x << 2) + 4]
struct MemoryAccess {
  Optional<AsmRegisterType> Type;
  Optional<Token<AsmRegister>> Base, OffsetRegister;
  Optional<Token<int64_t>> Shift, Offset;
};

/// An access to a constant buffer: cb[1]+16
struct CBAccess {
  Token<int64_t> Index, Offset;
};

/// A descriptor slot: t#5
struct DescriptorToken {
  Descriptor Kind = Descriptor::Sampler;
  Token<int64_t> Index;
};

/// An immediate. Half precision is written h(1.5).
struct Literal {
  enum LiteralType : uint8_t { Decimal, Hexadecimal, Float, Named };
  bool Half = false;
  LiteralType Type = Decimal;
  uint64_t Value = 0; ///< An integer, the bits of a float, or a NamedFloat.

  bool isInteger() const { return Type == Decimal || Type == Hexadecimal; }
};

/// A table of constants: {{1, 2} {3}}
struct ICBLiteralSet {
  std::vector<Token<std::vector<Token<Literal>>>> Sets;
};

/// A branch offset: #-5
struct PlainInteger {
  int64_t Value = 0;
};

/// An argument like pc_offset=VALUE, which no operation accepts.
struct KeywordArg {};

struct Identifier {
  StringRef Name;
  const KeywordAttrs *Keyword = nullptr;
};

/// A name with a swizzle: col3.xy
struct IdentReg {
  StringRef Name;
  Token<StringRef> Swizzle;
};

struct String {
  std::string Value;
  TextSpan Open; ///< The opening quotes.
};

struct OperandModifierToken {
  OperandModifier Name;
  TextSpan Span;
  unsigned Components = 0; ///< Bits of a mask: 1 for x, 2 for y and so on.
};

struct Operand {
  std::variant<Identifier, AsmRegister, AsmRelativeRegister, MemoryAccess,
               CBAccess, DescriptorToken, Literal, ICBLiteralSet, PlainInteger,
               KeywordArg, IdentReg, String>
      Value;
  SmallVector<OperandModifierToken, 1> Modifiers;
  TextSpan Span;

  template <class T> const T *as() const { return std::get_if<T>(&Value); }
};

struct Modifier {
  ModifierName Name;
  TextSpan Span;
  uint64_t Number = 0; ///< 12 for ".offset12", 2 for ".vl2", 4 for ".4".
};

struct AsmInstruction {
  // A defaulted constructor would zero the operands' inline storage.
  AsmInstruction() {}

  Token<Mnemonic> Operation;
  SmallVector<Token<PrefixName>, 2> Prefixes;
  SmallVector<Modifier, 2> Modifiers;
  SmallVector<Operand, 3> Operands;

  /// Returns the span from the first prefix to the last operand.
  TextSpan span() const;
};

struct AsmLabel {
  Token<StringRef> Name;
};

using AsmEntry = std::variant<AsmInstruction, AsmLabel>;

/// Parses \p Text. Stops at the first error, and returns it.
Optional<DiagnosticValue> parse(StringRef Text, std::vector<AsmEntry> &Entries);

/// Returns the component bits of a mask or swizzle like "xoz".
unsigned getComponents(StringRef Swizzle);

} // namespace Asm
} // namespace KGPU
} // namespace llvm

#endif // KCLC_ASSEMBLY_TEXT_SYNTAX_H
