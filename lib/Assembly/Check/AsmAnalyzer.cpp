//===- AsmAnalyzer.cpp - Check a parsed assembly text ---------------------===//

#include "Assembly/Check/AsmAnalyzer.h"
#include "Assembly/Check/Analyses.h"
#include "Assembly/Check/InstructionAnalyzer.h"

using namespace llvm;
using namespace llvm::KGPU::Asm;

// Turns the entries of a parsed text, in one pass and in order, into the instructions, labels and
// records of Object, and collects the diagnostics beside it. analyze() defines labels itself and
// sends other statements through analyzeInstruction() and analyzeAs(), which call the check
// function that the operation table names. Generation, labels and register counts live in
// AsmAnalyzer, so an early statement can change how later ones are checked. Undefined labels and
// statistics wait until the whole text has been read.
std::string llvm::KGPU::Asm::getArchitectureName(unsigned Generation) {
  static constexpr const char *Names[] = {
      "Pavix (Mk1)", "Mk2", "Mk3", "Mk4", "Mk5 (Lx5)", "Lx6 (Mk6)"};
  return Names[Generation];
}

static bool isBaseObject(const AsmEntry &Entry) {
  const auto *Statement = std::get_if<AsmInstruction>(&Entry);
  return Statement &&
         getOperation(getMnemonics()[Statement->Operation.Value].Operation)
                 .Analyze == analyze_dcl_base_object;
}

/// Adds \p I to the statistics of \p Object.
static void countInstruction(const ShaderInstruction &I, ShaderObject &Object) {
  KGPUShaderStats &Counts = Object.InstructionCounts;
  const auto Count = [](KGPUObj::u32 &Number) { Number = Number + 1; };
  const AnalyzeFunction Kind = I.Operation->Analyze;
  // At most one slot counter grows per instruction. The name nop is tested ahead of the efu, tex
  // and flow kinds, so a nop isn't counted under its kind as well.
  if (Kind == analyze_alu2)
    Count(Counts.FullALUSlots);
  else if (I.Operation->Name == "nop")
    Count(Counts.NopSlots);
  else if (Kind == analyze_efu)
    Count(Counts.EFUSlots);
  else if (Kind == analyze_tex)
    Count(Counts.SamplerEstimate);
  else if (Kind == analyze_flow || Kind == analyze_conditional ||
           Kind == analyze_kill)
    Count(Counts.FlowSlots);
  // Stands outside the chain above because a kill raises both FlowSlots and KillCount.
  Object.KillCount += Kind == analyze_kill;
  if (!Object.EndOfMain && I.Operation->Name == "end")
    Object.EndOfMain = &I - Object.Instructions.data() + 1;
}

void AsmAnalyzer::analyze(ArrayRef<AsmEntry> Entries) {
  // Found in a pass of its own, so that the flag is already right for statements that stand before
  // the declaration.
  HasBaseObject = any_of(Entries, isBaseObject);
  for (const AsmEntry &Entry : Entries) {
    if (const auto *Label = std::get_if<AsmLabel>(&Entry)) {
      defineLabel(*Label);
      continue;
    }
    ShaderInstruction I;
    // Declarations succeed but reset Operation to null. Neither they nor failed statements take up
    // an index in Instructions.
    if (analyzeInstruction(std::get<AsmInstruction>(Entry), I) && I.Operation)
      Object.Instructions.push_back(I);
  }
  checkUndefinedLabels();
  finishRecords();
}

/// Adds statistics, and the numbers of registers unless they are declared.
void AsmAnalyzer::finishRecords() {
  Object.Generation = Generation;
  for (const ShaderInstruction &I : Object.Instructions)
    countInstruction(I, Object);
  // Without an end, the main part covers all instructions.
  if (!Object.EndOfMain)
    Object.EndOfMain = Object.Instructions.size();

  constexpr unsigned MaxGeneral = 192;
  const auto Complete = [&](StringRef Declaration, uint32_t Value) {
    // try_emplace leaves an entry that is already there as it is.
    Object.Records.Numbers.try_emplace(Declaration, DeclaredNumber{Value, {}});
  };
  Complete("DCL_NUM_FULL_SCALAR_REGS",
           std::min(GeneralRegisters.Full, MaxGeneral));
  Complete("DCL_NUM_HALF_SCALAR_REGS",
           std::min(GeneralRegisters.Half, MaxGeneral));
  // Four scalar registers form one unit, rounded up: Full = 9 and Half = 4 give 3.
  Complete(
      "DCL_CONST_REG_COUNT",
      divideCeil(std::max(ConstantRegisters.Full, ConstantRegisters.Half), 4));
}

void AsmAnalyzer::defineLabel(const AsmLabel &Label) {
  const StringRef Name = Label.Name.Value;
  // A label stands for the index of the next kept instruction, or for the instruction count at the
  // end of the text. A second definition is an error and leaves the first in place.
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
/// Checks an operation itself, before its operands.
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
  // Must be set before any InstructionAnalyzer is constructed, since its constructor dereferences
  // it.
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
  // Starts from the fixed bits of the operation; the check function adds its fields to them.
  I.Word = Operation.Word;
  const ArchitectureSupport Support{Operation.First, Operation.Last};
  // Comes before the operands, so an operation that the generation lacks yields this one error.
  if (!Support.contains(Generation))
    return OperationAnalyzer(*this, Statement, I).reportGeneration(Support);
  return Operation.Analyze(*this, Statement, I);
}
