//===- AsmAnalyzer.cpp - Checking a parsed text ---------------------------===//

#include "Assembly/Check/AsmAnalyzer.h"
#include "Assembly/Check/InstructionAnalyzer.h"

using namespace llvm;
using namespace llvm::KGPU::Asm;

std::string llvm::KGPU::Asm::getArchitectureName(unsigned Generation) {
  static constexpr const char *Names[] = {
      "Pavix (Mk1)", "Mk2", "Mk3", "Mk4", "Mk5 (Lx5)", "Lx6 (Mk6)"};
  return Names[Generation];
}

void AsmAnalyzer::analyze(ArrayRef<AsmEntry> Entries) {
  for (const AsmEntry &Entry : Entries) {
    if (const auto *Label = std::get_if<AsmLabel>(&Entry)) {
      defineLabel(*Label);
      continue;
    }
    ShaderInstruction I;
    if (analyzeInstruction(std::get<AsmInstruction>(Entry), I) && I.Operation)
      Object.Instructions.push_back(I);
  }
  checkUndefinedLabels();
}

void AsmAnalyzer::defineLabel(const AsmLabel &Label) {
  const StringRef Name = Label.Name.Value;
  if (!Object.Labels.try_emplace(Name, Object.Instructions.size()).second)
    Errors.push_back(makeDiagnostic(Label.Name.Span, DiagnosticType::Error,
                                    Messages::LabelDefinedTwice, "",
                                    {Name.str()}));
}

void AsmAnalyzer::checkUndefinedLabels() {
  for (const Token<StringRef> &Name : References)
    if (!Object.Labels.count(Name.Value))
      Errors.push_back(makeDiagnostic(Name.Span, DiagnosticType::Error,
                                      Messages::LabelNotDefined, "",
                                      {Name.Value.str()}));
}

namespace {
/// What can be wrong with the operation itself.
class OperationAnalyzer : InstructionAnalyzer {
public:
  using InstructionAnalyzer::InstructionAnalyzer;

  bool reportOtherSpelling(StringRef Text) {
    std::string Name = Text.upper();
    std::replace(Name.begin(), Name.end(), '.', '_');
    return check(S.Operation.Span, Messages::OtherSpelling, Name);
  }
  bool reportGeneration(ArchitectureSupport Support) {
    return fail(Support, S.Operation.Span, Messages::UnsupportedOperation,
                getArchitectureName(A.Generation));
  }
};
} // namespace

bool AsmAnalyzer::analyzeInstruction(const AsmInstruction &Statement,
                                     ShaderInstruction &I) {
  const MnemonicAttrs &Mnemonic = getMnemonics()[Statement.Operation.Value];
  I.Operation = &getOperation(Mnemonic.Operation);
  if (Mnemonic.IsAlias && !OperationAnalyzer(*this, Statement, I)
                               .reportOtherSpelling(Mnemonic.Text))
    return false;
  return analyzeAs(*I.Operation, Statement, I);
}

bool AsmAnalyzer::analyzeAs(const OpcodeAttrs &Operation,
                            const AsmInstruction &Statement,
                            ShaderInstruction &I) {
  I.Operation = &Operation;
  I.Word = Operation.Word;
  const ArchitectureSupport Support{Operation.First, Operation.Last};
  if (!Support.contains(Generation))
    return OperationAnalyzer(*this, Statement, I).reportGeneration(Support);
  return Operation.Analyze(*this, Statement, I);
}
