//===- Lanes.cpp - Check shuffles, lane IDs and pipes ---------------------===//
//
// Operations of the load/store unit without an address operand.
//
//===----------------------------------------------------------------------===//

#include "Assembly/Check/Analyses.h"
#include "Assembly/Check/Memory/LDSTAnalyzer.h"
#include "Assembly/Encode/Sources.h"

using namespace llvm;
using namespace llvm::KGPU::Asm;

using F = CInstrIsaLDST;

namespace {
// Each public step settles the modifiers first, because the data type decides the register width
// that analyzeData() demands, then checks the operands in order and writes them into their fields.
// Shuffles accept modifiers of their own beside the type and need the type written out. The other
// two forms take only a type, which comes from a modifier or from the opcode. A false result at
// any step ends the analysis.
class LaneAnalyzer : LDSTAnalyzer {
public:
  using LDSTAnalyzer::LDSTAnalyzer;
  bool analyzeShuffle();
  bool analyzeGet();
  bool analyzePipe();

private:
  bool analyzeShuffleModifier(const Modifier &M);
  bool analyzeData(const Operand &O, BitField Field, const Message &Wrong);
  bool analyzeLane(const Operand &O);
  bool analyzePipeResult(const Operand &O);
  bool analyzePipeSource(const Operand &O);
  bool analyzePipeValue(const Operand &O);
};
} // namespace

/// Checks a register of the data type's width.
bool LaneAnalyzer::analyzeData(const Operand &O, BitField Field,
                               const Message &Wrong) {
  // The attribute's presence is what matters here, not its value; it widens both the test below
  // and the wording of the message.
  const bool AcceptsUniform = Op.get(Attr::ToUniform).hasValue();
  const std::string Needed = (Twine("a ") + getName(getWidth()) +
                              (AcceptsUniform ? " GPR or uGPR" : " GPR"))
                                 .str();
  RegisterOperand R;
  if (!getNamedRegister(O, R, Wrong, Needed))
    return false;
  // A uGPR passes only if the opcode has ToUniform, and the width has to match even then: with
  // u32, a half register fails.
  if (R.Width != getWidth() ||
      (R.Type != RegisterType::Gpr &&
       (!AcceptsUniform || R.Type != RegisterType::UniformGpr)))
    return fail(O.Span, Wrong, Needed);
  Field.set(Word, getRegisterNumber(R));
  return countRegisterUse(R, getWidth(), O.Span);
}

//===----------------------------------------------------------------------===//
// Shuffles
//===----------------------------------------------------------------------===//

bool LaneAnalyzer::analyzeShuffleModifier(const Modifier &M) {
  // Shuffle modifiers take precedence; what isn't one has to be a data type.
  const ModifierUse Use = findUse(ModifierKind::Shuffle, M);
  if (!Use)
    return analyzeDataType(M);
  if (!expectOneModifier(Use, M))
    return false;
  encodeModifier(Use, M);
  return true;
}

bool LaneAnalyzer::analyzeShuffle() {
  if (!analyzeCommonPrefixes() || !all_of(S.Modifiers, [&](const Modifier &M) {
        return analyzeShuffleModifier(M);
      }))
    return false;
  // analyzeData() below derives the width from DataType, which would otherwise still hold its
  // initial f16.
  if (!getTypeModifier())
    return fail(S.span(), Messages::NoDataType);
  // Source numbers start at 0 after the destination, so operand 1 is source 0 and operand 2 is
  // source 1.
  return expectOperands(3) &&
         expectNoFlags(S.Operands[0], Messages::OnlyDestinationWithFlags) &&
         analyzeData(S.Operands[0], F::Dst, Messages::WrongDestination) &&
         expectNoSourceFlags(S.Operands[1], 0) &&
         analyzeData(S.Operands[1], F::Src0, Messages::WrongFirstSource) &&
         expectNoSourceFlags(S.Operands[2], 1) && analyzeLane(S.Operands[2]);
}

bool LaneAnalyzer::analyzeLane(const Operand &O) {
  constexpr const char *Needed =
      "a full precision GPR, uGPR, or unsigned 8-bit integer immediate";
  if (const Optional<int64_t> Number = getNumber(O)) {
    // Only the bits that fit the field are kept, and the message receives them. They are encoded
    // before the range test, so the word is complete if check() lets the instruction pass. Lanes 0
    // to 255 pass; 256 and -1 are reported.
    const uint64_t Low = *Number & F::Src1.max();
    F::Src1Imm.set(Word, 1);
    F::Src1.set(Word, Low);
    return isUInt<8>(*Number) || check(O.Span, Messages::LaneOutOfRange, Low);
  }
  RegisterOperand R;
  if (!getNamedRegister(O, R, Messages::WrongSource, 1, Needed))
    return false;
  if (R.Width != Precision::Full)
    return fail(O.Span, Messages::WrongSource, 1, Needed);
  // Src1Imm isn't touched on this path; it tells an immediate from a register number.
  F::Src1.set(Word, getRegisterNumber(R));
  return countRegisterUse(R, Precision::Full, O.Span);
}

//===----------------------------------------------------------------------===//
// Lane IDs and pipes
//===----------------------------------------------------------------------===//

bool LaneAnalyzer::analyzeGet() {
  if (!analyzeCommonPrefixes() || !analyzeModifiers())
    return false;
  if (S.Operands.size() != 1)
    return fail(S.span(), Messages::NotOneOperand, S.Operands.size());
  return expectNoFlags(S.Operands[0], Messages::OnlyDestinationWithFlags) &&
         analyzeData(S.Operands[0], F::Dst, Messages::WrongDestination);
}

bool LaneAnalyzer::analyzePipe() {
  // Opcodes without ThreeOperands have just the source, which is then operand 0 rather than 1.
  const bool IsShort = !Op.get(Attr::ThreeOperands);
  if (!analyzeCommonPrefixes() || !analyzeModifiers() ||
      !expectOperands(IsShort ? 1 : 3))
    return false;
  if (IsShort)
    return analyzePipeSource(S.Operands[0]);
  return analyzePipeResult(S.Operands[0]) && analyzePipeSource(S.Operands[1]) &&
         analyzePipeValue(S.Operands[2]);
}

bool LaneAnalyzer::analyzePipeResult(const Operand &O) {
  RegisterOperand R;
  if (!expectNoFlags(O, Messages::OnlyDestinationWithFlags) ||
      !getNamedRegister(O, R, Messages::WrongDestination, "a full GPR"))
    return false;
  F::Dst.set(Word, getRegisterNumber(R));
  return (R.Type == RegisterType::Gpr && R.Width == Precision::Full) ||
         fail(O.Span, Messages::WrongDestination, "a full GPR");
}

bool LaneAnalyzer::analyzePipeSource(const Operand &O) {
  constexpr const char *Needed = "a full GPR or constant register";
  RegisterOperand R;
  if (!expectNoSourceFlags(O, 0) ||
      !getNamedRegister(O, R, Messages::WrongSourceRegister, 0, Needed))
    return false;
  const bool IsGeneral = R.Type == RegisterType::Gpr;
  if ((!IsGeneral && R.Type != RegisterType::Constant) ||
      R.Width != Precision::Full)
    return fail(O.Span, Messages::WrongSourceRegister, 0, Needed);
  F::Src0.set(Word, getRegisterNumber(R));
  // Records the register file: 1 for a GPR, 0 for a constant register. Atomics on addresses use
  // the same field for the layer.
  F::Src0Rel.set(Word, IsGeneral);
  return countRegisterUse(R, Precision::Full, O.Span);
}

bool LaneAnalyzer::analyzePipeValue(const Operand &O) {
  RegisterOperand R;
  if (!expectNoSourceFlags(O, 1) ||
      !getNamedRegister(O, R, Messages::WrongSourceRegister, 1, "a full GPR"))
    return false;
  // The width is fixed at full here, whatever the data type says.
  if (R.Type != RegisterType::Gpr || R.Width != Precision::Full)
    return fail(O.Span, Messages::WrongSourceRegister, 1, "a full GPR");
  F::Src1.set(Word, getRegisterNumber(R));
  return countRegisterUse(R, Precision::Full, O.Span);
}

// Each entry function builds a new analyzer, so the state of one instruction can't reach the next.
// STEP has to name a public method, as the functions stand outside the class.
#define ANALYSIS(NAME, STEP)                                                   \
  bool llvm::KGPU::Asm::NAME(AsmAnalyzer &A, const AsmInstruction &S,          \
                             ShaderInstruction &I) {                           \
    return LaneAnalyzer(A, S, I).STEP();                                       \
  }
ANALYSIS(analyze_shuffle, analyzeShuffle)
ANALYSIS(analyze_ldst_get, analyzeGet)
ANALYSIS(analyze_ldst_pip, analyzePipe)
