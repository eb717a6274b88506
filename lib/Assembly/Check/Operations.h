//===- Operations.h - Operations and modifiers of the assembler -*- C++ -*-===//
//
// The tables are generated from assembly.txt, operations.txt and modifiers.txt
// in tables/.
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

/// A range of generations, empty by default.
struct ArchitectureSupport {
  unsigned First = ~0U, Last = 0;
  bool contains(unsigned Generation) const {
    return First <= Generation && Generation <= Last;
  }
};

/// A feature of an operation, and the generations that have it.
struct OperationAttribute {
  Attr Name;
  uint8_t First, Last;
  uint16_t Value = 1;
};

/// Checks a statement and completes its instruction word. Returns false after
/// an error.
using AnalyzeFunction = bool (*)(AsmAnalyzer &, const AsmInstruction &,
                                 ShaderInstruction &);

struct OpcodeAttrs {
  StringLiteral Name;
  AnalyzeFunction Analyze;
  uint8_t First, Last; ///< Generations.
  uint8_t NumAttributes;
  uint16_t FirstAttribute;
  uint64_t Word; ///< All bits that the operation fixes.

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
/// Returns the operation with this name, which must exist.
const OpcodeAttrs &getOperation(StringRef Name);

/// A modifier slot of one kind of instruction, which several modifiers may
/// share.
struct ModifierAttrs {
  Asm::Slot Slot;
  Attr Attribute; ///< Required of the operation.
  const char *Refusal, *Repetition;
  /// The bits for the value, from the most significant field down.
  BitField Fields[3];
};

struct ModifierWord {
  StringLiteral Text;
  struct {
    /// 1-based; 0 if the kind of instruction doesn't accept the modifier.
    uint8_t Row;
    uint8_t Value;
  } Uses[unsigned(ModifierKind::None) + 1];
};

ArrayRef<ModifierWord> getModifierWords();
const ModifierAttrs &getModifierRow(unsigned Row);

} // namespace Asm
} // namespace KGPU
} // namespace llvm

#endif // KCLC_ASSEMBLY_CHECK_OPERATIONS_H
