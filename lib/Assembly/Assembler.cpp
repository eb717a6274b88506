//===- Assembler.cpp - Assemble text to instruction words -----------------===//

#include "Assembly/Assembler.h"
#include "Assembly/Check/AsmAnalyzer.h"
#include "Formats/InstructionWord.h"

using namespace llvm;
using namespace llvm::KGPU::Asm;

// Turns text into instruction words in two stages. assemble() parses it into entries and analyzes
// them into an object, or into errors; encode_instructions() then fills in the branch offsets,
// which need the labels of the whole text.
void Output::print(raw_ostream &OS) const {
  for (const DiagnosticValue &D : Diagnostics)
    D.pretty_print(OS, Text, SourceName);
}

Output llvm::KGPU::Asm::assemble(StringRef Text, const Options &Options) {
  Output Result{Options.SourceName, Text, {}, None};
  std::vector<AsmEntry> Entries;
  if (auto Error = parse(Text, Entries)) {
    Result.Diagnostics.push_back(std::move(*Error));
    return Result;
  }
  AsmAnalyzer Analyzer(Options.Analyzer);
  Analyzer.analyze(Entries);
  Result.Diagnostics = std::move(Analyzer.Errors);
  // Only errors are present at this point. Appending the warnings earlier would discard the
  // object.
  if (Result.Diagnostics.empty())
    Result.Object = std::move(Analyzer.Object);
  append_range(Result.Diagnostics, Analyzer.Warnings);
  return Result;
}

std::vector<uint64_t>
llvm::KGPU::Asm::encode_instructions(const ShaderObject &Object) {
  std::vector<uint64_t> Words;
  Words.reserve(Object.Instructions.size());
  for (const ShaderInstruction &I : Object.Instructions) {
    uint64_t Word = I.Word;
    if (!I.Target.empty()) {
      // Counted in instructions from the branch itself: instruction 5 reaches label 2 with -3, as
      // a wrapped unsigned value.
      const uint64_t Offset = Object.Labels.lookup(I.Target) - Words.size();
      CInstrIsaFLOW::Target.set(Word, uint32_t(Offset));
    }
    Words.push_back(Word);
  }
  return Words;
}
