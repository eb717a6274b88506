//===- AsmAnalyzer.h - Check a parsed assembly text -------------*- C++ -*-===//
//
// Checks all statements in order and keeps the state that they share: the
// generation, labels, and the number of registers in use. After the first error
// of a statement, the check continues with the next one.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_ASSEMBLY_CHECK_ASMANALYZER_H
#define KCLC_ASSEMBLY_CHECK_ASMANALYZER_H

#include "Assembly/Assembler.h"
#include "Assembly/Check/Operations.h"
#include "Assembly/Text/Syntax.h"

namespace llvm {
namespace KGPU {
namespace Asm {

class AsmAnalyzer {
public:
  explicit AsmAnalyzer(const AnalyzerOptions &Options)
      : Options(Options), Generation(Options.Architecture.getValueOr(Mk4)) {}

  void analyze(ArrayRef<AsmEntry> Entries);
  /// Checks a statement as \p Operation, whatever its mnemonic is.
  bool analyzeAs(const OpcodeAttrs &Operation, const AsmInstruction &Statement,
                 ShaderInstruction &I);

  ShaderObject Object;
  std::vector<DiagnosticValue> Warnings, Errors;

  // State shared by the statements.
  const AnalyzerOptions &Options;
  unsigned Generation;
  /// Uses of labels, checked at the end of the text if they may still be
  /// undefined.
  std::vector<Token<StringRef>> References;
  /// The number of registers that the program needs, so far.
  struct {
    unsigned Full = 0, Half = 0;
  } GeneralRegisters, ConstantRegisters;
  /// Addresses occupy two registers.
  bool HasWideAddresses = false;
  /// Whether a program object is declared anywhere in the text. It then also
  /// lists the outputs.
  bool HasBaseObject = false;

private:
  void defineLabel(const AsmLabel &Label);
  bool analyzeInstruction(const AsmInstruction &Statement,
                          ShaderInstruction &I);
  void checkUndefinedLabels();
  void finishRecords();
};

/// Returns a name like "Lx6 (Mk6)".
std::string getArchitectureName(unsigned Generation);

} // namespace Asm
} // namespace KGPU
} // namespace llvm

#endif // KCLC_ASSEMBLY_CHECK_ASMANALYZER_H
