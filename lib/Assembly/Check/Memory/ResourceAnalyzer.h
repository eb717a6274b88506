//===- ResourceAnalyzer.h - Accesses through a resource ---------*- C++ -*-===//
//
// Images and buffers that a descriptor describes. Source 2 tells where it is,
// source 1 where in the resource.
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

  /// Prefixes and modifiers.
  bool begin(ModifierKind Kind);
  bool expectLength();

  /// Where a constant or what is known of a resource goes.
  bool analyzeResult(const Operand &O);
  bool analyzeSource2(const Operand &O, StringRef NumberName);

  /// Half registers are for the last generation only.
  bool expectFullSource1(Precision Width, TextSpan Span, const Message &M);
  void encodeSource1(unsigned Value, Precision Width);
  /// A register or a number.
  bool analyzeConstantOffset(const Operand &O, bool CountAsFull);

  unsigned Length = 1;

private:
  bool analyzeModifier(ModifierKind Kind, const Modifier &M);
  bool analyzeNumber(ModifierKind Kind, ModifierUse Use, const Modifier &M);
  bool analyzeBase(ModifierUse Use, const Modifier &M);
  bool placeBaseAndOffset();
};

} // namespace Asm
} // namespace KGPU
} // namespace llvm

#endif // KCLC_ASSEMBLY_CHECK_MEMORY_RESOURCEANALYZER_H
