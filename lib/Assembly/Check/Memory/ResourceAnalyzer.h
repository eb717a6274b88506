//===- ResourceAnalyzer.h - Check accesses through a descriptor -*- C++ -*-===//
//
// The base of the classes that check accesses to images and buffers with a
// descriptor. Source 1 holds the coordinates or the offset in the resource,
// source 2 specifies the descriptor.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_ASSEMBLY_CHECK_MEMORY_RESOURCEANALYZER_H
#define KCLC_ASSEMBLY_CHECK_MEMORY_RESOURCEANALYZER_H

#include "Assembly/Check/Memory/LDSTAnalyzer.h"

namespace llvm {
namespace KGPU {
namespace Asm {

class ResourceAnalyzer : protected LDSTAnalyzer {
protected:
  using LDSTAnalyzer::LDSTAnalyzer;

  /// Checks prefixes and modifiers.
  bool begin(ModifierKind Kind);
  bool expectLength();

  /// Checks the destination of a constant load or of a query.
  bool analyzeResult(const Operand &O);
  bool analyzeSource2(const Operand &O, StringRef NumberName);

  /// Only Mk6 accepts half registers.
  bool expectFullSource1(Precision Width, TextSpan Span, const Message &M);
  void encodeSource1(unsigned Value, Precision Width);
  /// Checks source 1 of a constant load: a register or an immediate.
  bool analyzeConstantOffset(const Operand &O, bool CountAsFull);

  unsigned Length = 1;

private:
  bool analyzeModifier(ModifierKind Kind, const Modifier &M);
  bool analyzeNumber(ModifierKind Kind, ModifierUse Use, const Modifier &M);
  bool analyzeBase(ModifierUse Use, const Modifier &M);
  bool encodeBaseAndOffset();
};

} // namespace Asm
} // namespace KGPU
} // namespace llvm

#endif // KCLC_ASSEMBLY_CHECK_MEMORY_RESOURCEANALYZER_H
