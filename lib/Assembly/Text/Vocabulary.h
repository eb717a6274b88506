//===- Vocabulary.h - Look up names in assembly -----------------*- C++ -*-===//
//
// The names are in tables/words.txt, modifiers.txt and operations.txt. Nearly
// all are case-insensitive.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_ASSEMBLY_TEXT_VOCABULARY_H
#define KCLC_ASSEMBLY_TEXT_VOCABULARY_H

#include "llvm/ADT/Optional.h"
#include "llvm/ADT/StringRef.h"

namespace llvm {
namespace KGPU {
namespace Asm {

#define GET_WORD_ENUMS
#include "AssemblerWords.inc"
#undef GET_WORD_ENUMS

struct KeywordAttrs {
  StringLiteral Text;
  KeywordKind Kind;
  uint16_t Value;
};

/// A named floating-point constant.
enum class NamedFloat : uint8_t {
  OneOverPi,
  OneOverLog2E,
  OneOverLog2Ten,
  NegInf,
  Log2E,
  Log2Ten,
  E,
  Pi,
  Inf,
  NaN
};

enum class Descriptor : uint8_t { Sampler, Texture, Resource, Weight };

/// An index into getMnemonics().
using Mnemonic = uint16_t;
/// An index into getModifierWords().
using ModifierName = uint8_t;

/// Returns the longest mnemonic at the start of \p Text that ends at the end of
/// a word, and sets \p Length to its length.
Optional<Mnemonic> findMnemonic(StringRef Text, size_t &Length);
Optional<ModifierName> findModifier(StringRef Word);
const KeywordAttrs *findKeyword(StringRef Word);
Optional<PrefixName> findPrefix(StringRef Word);
/// Returns the operand modifier at the start of \p Text, and sets \p Length to
/// its length. The table's order decides between several matches.
Optional<OperandModifier> findOperandModifier(StringRef Text, size_t &Length);
/// Returns the register file that \p Word names, and sets \p Number to the
/// digits after it, if any.
Optional<AsmRegisterType> findRegister(StringRef Word, StringRef &Number);

/// Whether \p Character is a letter, a digit or an underscore.
bool isWordCharacter(char Character);

} // namespace Asm
} // namespace KGPU
} // namespace llvm

#endif // KCLC_ASSEMBLY_TEXT_VOCABULARY_H
