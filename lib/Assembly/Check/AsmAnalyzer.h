//===- AsmAnalyzer.h - Checking a parsed text -------------------*- C++ -*-===//
//
// Walks over all statements and keeps what they have in common: the generation,
// labels, and the registers in use. A statement with a mistake leaves one error
// and is dropped.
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
  /// Checks a statement whose operation is known.
  bool analyzeAs(const OpcodeAttrs &Operation, const AsmInstruction &Statement,
                 ShaderInstruction &I);

  ShaderObject Object;
  std::vector<DiagnosticValue> Warnings, Errors;

  // What statements read and change.
  const AnalyzerOptions &Options;
  unsigned Generation;
  /// Where labels are used that were not defined yet.
  std::vector<Token<StringRef>> References;
  /// How many registers of each kind the text needs so far.
  struct {
    unsigned Full = 0, Half = 0;
  } GeneralRegisters, ConstantRegisters;
  /// Addresses take two registers.
  bool HasWideAddresses = false;
  /// Declared anywhere in the text, it tells the program's outputs.
  bool HasBaseObject = false;

private:
  void defineLabel(const AsmLabel &Label);
  bool analyzeInstruction(const AsmInstruction &Statement,
                          ShaderInstruction &I);
  void checkUndefinedLabels();
  void finishRecords();
};

/// "Lx6 (Mk6)"
std::string getArchitectureName(unsigned Generation);

} // namespace Asm
} // namespace KGPU
} // namespace llvm

#endif // KCLC_ASSEMBLY_CHECK_ASMANALYZER_H
