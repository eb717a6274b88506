//===- Operations.h - What the assembler knows of operations ----*- C++ -*-===//
//
// The compiled forms of tables/operations.txt and tables/modifiers.txt.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_ASSEMBLY_CHECK_OPERATIONS_H
#define KCLC_ASSEMBLY_CHECK_OPERATIONS_H

#include "Formats/InstructionWord.h"
#include "llvm/ADT/ArrayRef.h"
#include "llvm/ADT/Optional.h"
#include "llvm/ADT/StringRef.h"

namespace llvm {
namespace KGPU {
namespace Asm {
class AsmAnalyzer;
struct AsmInstruction;
struct ShaderInstruction;

#define GET_ATTRIBUTES
#include "AssemblerOperations.inc"
#undef GET_ATTRIBUTES

#define GET_MODIFIER_ENUMS
#include "AssemblerModifiers.inc"
#undef GET_MODIFIER_ENUMS

/// The generations that have something; by default, none has it.
struct ArchitectureSupport {
  unsigned First = ~0U, Last = 0;
  bool contains(unsigned Generation) const {
    return First <= Generation && Generation <= Last;
  }
};

/// Something that an operation accepts, and on which generations.
struct OperationAttribute {
  Attr Name;
  uint8_t First, Last;
  uint16_t Value = 1;
};

/// Checks a statement and completes its word. False if it is wrong.
using AnalyzeFunction = bool (*)(AsmAnalyzer &, const AsmInstruction &,
                                 ShaderInstruction &);

struct OpcodeAttrs {
  StringLiteral Name;
  AnalyzeFunction Analyze;
  uint8_t First, Last; ///< generations
  uint8_t NumAttributes;
  uint16_t FirstAttribute;
  uint64_t Word; ///< with all bits that the operation fixes

  Optional<unsigned> get(Attr Name) const;
  ArchitectureSupport getSupport(Attr Name) const;
};

struct MnemonicAttrs {
  StringLiteral Text;
  uint16_t Operation;
  bool IsAlias;
};

ArrayRef<MnemonicAttrs> getMnemonics();
const OpcodeAttrs &getOperation(unsigned Number);
/// The operation that is spelt like this.
const OpcodeAttrs &getOperation(StringRef Name);

/// What a kind of instruction makes of one or more modifiers.
struct ModifierAttrs {
  Asm::Slot Slot;
  Attr Attribute; ///< that the operation needs to take them
  const char *Refusal, *Repetition;
  BitField Fields[3]; ///< the value's place, from the highest part down
};

struct ModifierWord {
  StringLiteral Text;
  struct {
    uint8_t Row; ///< from 1 on; 0 if the kind of instruction has no use for it
    uint8_t Value;
  } Uses[unsigned(ModifierKind::None) + 1];
};

ArrayRef<ModifierWord> getModifierWords();
const ModifierAttrs &getModifierRow(unsigned Row);

} // namespace Asm
} // namespace KGPU
} // namespace llvm

#endif // KCLC_ASSEMBLY_CHECK_OPERATIONS_H
