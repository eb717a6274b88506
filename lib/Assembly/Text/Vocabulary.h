//===- Vocabulary.h - The words of the assembly language --------*- C++ -*-===//
//
// tables/words.txt, modifiers.txt and operations.txt hold them. Letter case
// does not matter in any.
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

/// A number that has a name.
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

/// A mnemonic, by its number in the table of operations.
using Mnemonic = uint16_t;
/// A modifier, by its number in the list of all words.
using ModifierName = uint8_t;

/// The longest mnemonic that \p Text begins with and that ends with a whole
/// word. \p Length becomes its length.
Optional<Mnemonic> findMnemonic(StringRef Text, size_t &Length);
Optional<ModifierName> findModifier(StringRef Word);
const KeywordAttrs *findKeyword(StringRef Word);
Optional<PrefixName> findPrefix(StringRef Word);
/// The first modifier of an operand that \p Text begins with.
Optional<OperandModifier> findOperandModifier(StringRef Text, size_t &Length);
/// The file of a register and, if \p Word has one, its number.
Optional<AsmRegisterType> findRegister(StringRef Word, StringRef &Number);

/// Whether \p Character can stand in a word.
bool isWordCharacter(char Character);

} // namespace Asm
} // namespace KGPU
} // namespace llvm

#endif // KCLC_ASSEMBLY_TEXT_VOCABULARY_H
