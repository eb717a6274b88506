//===- RawInstruction.cpp - A word as it stands ---------------------------===//

#include "Assembly/Check/Analyses.h"
#include "Assembly/Check/InstructionAnalyzer.h"

using namespace llvm;
using namespace llvm::KGPU::Asm;

namespace {
// Takes the whole instruction word from a single hexadecimal number, once it has made sure that
// the options allow this and that no prefix, modifier or flag stands beside the number.
class RawAnalyzer : InstructionAnalyzer {
public:
  using InstructionAnalyzer::InstructionAnalyzer;
  bool analyze();
};
} // namespace

bool RawAnalyzer::analyze() {
  if (!A.Options.AllowRawInstructions)
    return fail(S.span(), Messages::NoRawInstructions);
  if (!S.Prefixes.empty())
    return fail(S.Prefixes.front().Span, Messages::RawWithFlags);
  if (!S.Modifiers.empty())
    return fail(S.Modifiers.front().Span, Messages::AnyModifier);
  if (S.Operands.size() != 1)
    return fail(S.span(), Messages::NotOneNumber, S.Operands.size());
  // The count was tested first, so there is an operand to read.
  const Operand &O = S.Operands[0];
  if (!expectNoFlags(O, Messages::OperandWithFlags, 0))
    return false;
  const auto *L = O.as<Literal>();
  // L is null if the operand isn't a literal, so that test comes before those of its fields.
  if (!L || L->Type != Literal::Hexadecimal || L->Half)
    return fail(O.Span, Messages::NoEncoding);
  Word = L->Value;
  return true;
}

bool llvm::KGPU::Asm::analyze_pseudo_instr(AsmAnalyzer &A,
                                           const AsmInstruction &S,
                                           ShaderInstruction &I) {
  return RawAnalyzer(A, S, I).analyze();
}
