//===- Syntax.h - A parsed text of assembly ---------------------*- C++ -*-===//
//
// Labels and statements in the order of the text. Names refer to the text.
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

/// An optional value that is there from now on.
template <class T> T &engage(Optional<T> &Value) {
  Value.emplace();
  return *Value;
}

/// r5, r5.x (a component) or r5.xy (a swizzle, of two letters or more).
struct AsmRegister {
  AsmRegisterType Type = AsmRegisterType::R;
  int32_t Index = 0;
  Optional<Token<unsigned>> Component;
  Optional<Token<StringRef>> Swizzle;
  StringRef Name; ///< without what stands behind the dot
};

/// r<a0 + 4>
struct AsmRelativeRegister {
  AsmRegisterType Type = AsmRegisterType::R;
  Optional<Token<AsmRegister>> IndexRegister;
  Optional<Token<int64_t>> Offset;
  Optional<Token<unsigned>> Component;
};

/// g[r1.x + (r2.x << 2) + 4]
struct MemoryAccess {
  Optional<AsmRegisterType> Type;
  Optional<Token<AsmRegister>> Base, OffsetRegister;
  Optional<Token<int64_t>> Shift, Offset;
};

/// cb[1]+16
struct CBAccess {
  Token<int64_t> Index, Offset;
};

/// t#5
struct DescriptorToken {
  Descriptor Kind = Descriptor::Sampler;
  Token<int64_t> Index;
};

/// A number; written as h(1.5), it is a half one.
struct Literal {
  enum LiteralType : uint8_t { Decimal, Hexadecimal, Float, Named };
  bool Half = false;
  LiteralType Type = Decimal;
  uint64_t Value = 0; ///< the number, the bits of a float, or a NamedFloat

  bool isInteger() const { return Type == Decimal || Type == Hexadecimal; }
};

/// {{1, 2} {3}}
struct ICBLiteralSet {
  std::vector<Token<std::vector<Token<Literal>>>> Sets;
};

/// #-5
struct PlainInteger {
  int64_t Value = 0;
};

/// pc_offset=VALUE. No statement takes one.
struct KeywordArg {};

struct Identifier {
  StringRef Name;
  const KeywordAttrs *Keyword = nullptr;
};

/// col3.xy
struct IdentReg {
  StringRef Name;
  Token<StringRef> Swizzle;
};

struct String {
  std::string Value;
  TextSpan Open; ///< the quotes in front
};

struct OperandModifierToken {
  OperandModifier Name;
  TextSpan Span;
  unsigned Components = 0; ///< of a mask: 1 for x, 2 for y and so on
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
  uint64_t Number = 0; ///< of ".offset12", ".vl2" and ".4"
};

struct AsmInstruction {
  AsmInstruction() {} // leaves the space for operands as it is

  Token<Mnemonic> Operation;
  SmallVector<Token<PrefixName>, 2> Prefixes;
  SmallVector<Modifier, 2> Modifiers;
  SmallVector<Operand, 3> Operands;

  /// From the first prefix to the last operand.
  TextSpan span() const;
};

struct AsmLabel {
  Token<StringRef> Name;
};

using AsmEntry = std::variant<AsmInstruction, AsmLabel>;

/// Reads \p Text. The first mistake ends that and is returned.
Optional<DiagnosticValue> parse(StringRef Text, std::vector<AsmEntry> &Entries);

/// The bits of the components that a swizzle names, "xoz" for instance.
unsigned getComponents(StringRef Swizzle);

} // namespace Asm
} // namespace KGPU
} // namespace llvm

#endif // KCLC_ASSEMBLY_TEXT_SYNTAX_H
