//===- TEXAnalyzer.h - Check texture instructions ---------------*- C++ -*-===//

#ifndef KCLC_ASSEMBLY_CHECK_TEXTURES_TEXANALYZER_H
#define KCLC_ASSEMBLY_CHECK_TEXTURES_TEXANALYZER_H

#include "Assembly/Check/InstructionAnalyzer.h"

namespace llvm {
namespace KGPU {
namespace Asm {

// Checks a texture statement and fills in its instruction word. Each modifier passes through
// analyzeModifier(), which records it in its slot; later modifiers are tested against the slots
// filled so far, so their order in the statement matters. completeModifiers() then looks at the
// combination as a whole and writes the bits that depend on several slots. A data type can also
// arrive as a modifier, in which case it is handed on to analyzeType().
class TEXAnalyzer : InstructionAnalyzer {
public:
  using InstructionAnalyzer::InstructionAnalyzer;
  bool analyze();

private:
  /// Encodings of the result type. Feedback and residence checks have none.
  enum DataType { F16, F32, U16, U32, S16, S32, U8 };

  // Modifiers.
  bool analyzeModifiers();
  bool analyzeModifier(const Modifier &M);
  // Tests the modifier against the operation and the generation, whereas isCompatible() tests it
  // against the modifiers before it.
  bool isAccepted(ModifierUse Use, const Modifier &M);
  bool isCompatible(ModifierUse Use, const Modifier &M);
  bool isIgnored(ModifierUse Use) const;
  bool analyzeBase(ModifierUse Use, const Modifier &M);
  bool analyzeIndex(ModifierUse Use, const Modifier &M);
  bool analyzeTypeModifier(ModifierUse Use, const Modifier &M);
  bool completeModifiers();
  bool checkImageOperation();
  bool checkS34();
  // Writes without any test of its own, so it has to come after the checks in completeModifiers().
  void encodeDependentModifiers();

  // Operands.
  struct Layout;
  unsigned chooseLayout() const;
  bool analyzeOperands(const Layout &L);
  bool analyzeWithoutSource1(const Layout &L);
  bool checkCount(const Layout &L);
  bool analyzeOperand(char Kind, const Operand &O);

  bool analyzeDst(const Operand &O);
  bool analyzeDstFlag(const OperandModifierToken &Flag);
  bool analyzeType(unsigned Type, TextSpan Span);
  bool analyzeMask(const Operand &O, AsmRegister &R);
  bool analyzeSource0(const Operand &O);
  bool analyzeSource1(const Operand &O);
  bool analyzeSource1Register(const Operand &O, const AsmRegister &R);
  bool analyzeSource1Number(const Operand &O, const Literal &L);
  bool encodeWideSource1(unsigned Value, TextSpan Span);
  bool acceptSource1Number(TextSpan Span);
  bool analyzeSource2(const Operand &O);
  bool analyzeSource2Number(const Operand &O);
  bool analyzeDescriptor(char Kind, const Operand &O);

  bool isBindless() const;
  // Reads the slot, so the answer holds only once the modifiers have been analyzed. isCompatible()
  // keeps feedback and residence check from being given together.
  bool hasFeedback() const { return bool(given(Slot::Feedback)); }
  bool hasResidenceCheck() const { return bool(given(Slot::ResidenceCheck)); }
  bool writesFull() const;

  Optional<unsigned> Type;
  FlagNames SeenDstFlags;
  bool HasMask = false;
  Optional<Precision> SourceWidth;
};

} // namespace Asm
} // namespace KGPU
} // namespace llvm

#endif // KCLC_ASSEMBLY_CHECK_TEXTURES_TEXANALYZER_H
