//===- Assembler.h - Assemble text to instruction words ---------*- C++ -*-===//
//
// The syntax is that of the disassembler's output, with labels, comments and
// declarations in addition. The output has either an object or errors:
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
  /// Errors with these codes become warnings where the statement can still be
  /// encoded.
  DiagnosticSet TreatAsWarning = getDefaultWarnings();
  /// An EncodingGeneration. If not set, a declaration in the text may select
  /// one; the default is Mk4.
  Optional<unsigned> Architecture;
  bool AllowRawInstructions = false;
};

struct Options {
  std::string SourceName; ///< The prefix of printed diagnostics.
  AnalyzerOptions Analyzer;
};

struct ShaderInstruction {
  /// Null while a declaration is checked.
  const OpcodeAttrs *Operation = nullptr;
  uint64_t Word = 0; ///< Without the branch offset if Target is set.
  StringRef Target;
};

/// The result of assembling a text without errors.
struct ShaderObject {
  /// The index of the instruction after each label.
  StringMap<uint64_t> Labels;
  std::vector<ShaderInstruction> Instructions;
  /// The EncodingGeneration at the end of the text.
  unsigned Generation = 0;
  ShaderRecords Records;
  KGPUShaderStats InstructionCounts = {};
  unsigned KillCount = 0;
  /// The number of instructions up to the first "end", or all if there is none.
  unsigned EndOfMain = 0;
};

/// Refers to the text, which must outlive it.
struct Output {
  std::string SourceName;
  StringRef Text;
  std::vector<DiagnosticValue> Diagnostics; ///< Errors, then warnings.
  Optional<ShaderObject> Object;

  void print(raw_ostream &OS) const;
};

Output assemble(StringRef Text, const Options &Options);

/// Returns one word per instruction, with branch offsets resolved.
std::vector<uint64_t> encode_instructions(const ShaderObject &Object);

} // namespace Asm
} // namespace KGPU
} // namespace llvm

#endif // KCLC_ASSEMBLY_ASSEMBLER_H
