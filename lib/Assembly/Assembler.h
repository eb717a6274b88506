//===- Assembler.h - Assembly text as instruction words ---------*- C++ -*-===//
//
// The language is that of the disassembler, with labels, comments and
// declarations. A text either becomes an object without errors or gives
// diagnostics:
//
//   const Output Result = assemble("add.f r0.x, r1.x, (1.0);", Options());
//   if (Result.Object)
//     Words = encode_instructions(*Result.Object);
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_ASSEMBLY_ASSEMBLER_H
#define KCLC_ASSEMBLY_ASSEMBLER_H

#include "Assembly/Declare/Records.h"
#include "Assembly/Diagnostics.h"

namespace llvm {
namespace KGPU {
namespace Asm {
struct OpcodeAttrs;

struct AnalyzerOptions {
  /// Mistakes with these codes only give a warning, if they can be ignored.
  DiagnosticSet TreatAsWarning = getDefaultWarnings();
  /// An EncodingGeneration. Without it the text may declare one.
  Optional<unsigned> Architecture;
  bool AllowRawInstructions = false;
};

struct Options {
  std::string SourceName; ///< that messages begin with
  AnalyzerOptions Analyzer;
};

struct ShaderInstruction {
  const OpcodeAttrs *Operation = nullptr; ///< null for a declaration
  uint64_t Word = 0; ///< without the target if that is a label
  StringRef Target;
};

/// A text without errors.
struct ShaderObject {
  /// The instruction behind each label.
  StringMap<uint64_t> Labels;
  std::vector<ShaderInstruction> Instructions;
  /// An EncodingGeneration: the one that holds at the end of the text.
  unsigned Generation = 0;
  ShaderRecords Records;
  KGPUShaderStats InstructionCounts = {};
  unsigned KillCount = 0;
  /// How many words the program has up to its first end.
  unsigned EndOfMain = 0;
};

/// The text must outlive its output.
struct Output {
  std::string SourceName;
  StringRef Text;
  std::vector<DiagnosticValue> Diagnostics; ///< errors before warnings
  Optional<ShaderObject> Object;

  /// Prints all diagnostics.
  void print(raw_ostream &OS) const;
};

Output assemble(StringRef Text, const Options &Options);

/// One word per instruction.
std::vector<uint64_t> encode_instructions(const ShaderObject &Object);

} // namespace Asm
} // namespace KGPU
} // namespace llvm

#endif // KCLC_ASSEMBLY_ASSEMBLER_H
