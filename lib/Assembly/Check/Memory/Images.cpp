//===- Images.cpp - Check accesses to images and buffers ------------------===//

#include "Assembly/Check/Analyses.h"
#include "Assembly/Check/Memory/ResourceAnalyzer.h"
#include "Assembly/Encode/Sources.h"

using namespace llvm;
using namespace llvm::KGPU::Asm;

using F = CInstrIsaLDST;

namespace {
// Checks loads and stores of images and buffers, their block forms, atomics and queries. Each
// public step calls begin() before it reads a modifier, settles or requires the modifiers its form
// needs, and then checks the operands from left to right while writing the fields of the
// instruction word. Length, DataType and the given slots link the two halves: they decide the
// width and the number of registers that an operand covers. The last operand goes through
// analyzeSource2() in all four forms.
class ImageAnalyzer : ResourceAnalyzer {
public:
  using ResourceAnalyzer::ResourceAnalyzer;
  bool analyze();
  bool analyzeBlock();
  bool analyzeAtomic();
  bool analyzeQuery();

private:
  bool completeModifiers();
  bool checkUntypedData();
  bool analyzeData(const Operand &O);
  bool analyzeCoordinates(const Operand &O);
  bool analyzeBlockData(const Operand &O);
  bool analyzeBlockCoordinates(const Operand &O);
  bool analyzeBlockSource2(const Operand &O);
  bool analyzeAtomicData(const Operand &O);
};
} // namespace

static constexpr const char *NumberName =
    "an 8-bit signed integer immediate when using modes 0 and 4 (immediate "
    "modes)";

//===----------------------------------------------------------------------===//
// Loads and stores
//===----------------------------------------------------------------------===//

bool ImageAnalyzer::analyze() {
  return begin(ModifierKind::Image) && completeModifiers() &&
         expectOperands(3) && analyzeData(S.Operands[0]) &&
         analyzeCoordinates(S.Operands[1]) &&
         analyzeSource2(S.Operands[2], NumberName);
}

bool ImageAnalyzer::completeModifiers() {
  if (!expectLength() ||
      (!given(Slot::Packed) && !check(S.span(), Messages::NoPacking)))
    return false;
  // A nonzero value means typed and is accepted with any data type; zero means untyped, where the
  // type is restricted.
  if (given(Slot::Typed))
    return given(Slot::Typed).Value || checkUntypedData();
  // Without a typing modifier the access is encoded as typed, so the limits on untyped data don't
  // apply.
  F::Typed.set(Word, 1);
  return check(S.span(), Messages::NoTyping);
}

bool ImageAnalyzer::checkUntypedData() {
  const bool AcceptsBytes = A.Generation == Mk6;
  // Keeps its default for types other than u8; u8 fills it in so that the message can refer to
  // Mk6.
  ArchitectureSupport Support;
  switch (DataType) {
  case LDSTDataType::U16:
  case LDSTDataType::U32:
    return true;
  case LDSTDataType::U8:
    if (AcceptsBytes)
      return true;
    Support = {Mk6, Mk6};
    break;
  default:
    break;
  }
  const Modifier *Type = getTypeModifier();
  return check(Support, Type ? Type->Span : S.span(),
               Messages::WrongUntypedData,
               AcceptsBytes ? "u8, u16, and u32" : "u16 and u32");
}

bool ImageAnalyzer::analyzeData(const Operand &O) {
  const bool AcceptsUniform = accepts(Attr::ToUniform);
  const std::string Needed =
      (Twine("a ") + getName(getWidth()) + " precision " +
       (AcceptsUniform ? "GPR or uGPR" : "GPR"))
          .str();
  RegisterOperand R;
  if (!getNamedRegister(O, R, Messages::WrongDestination, Needed))
    return false;
  // Tested ahead of the general mismatch, because only this failure passes on which architectures
  // support uniform destinations.
  if (R.Type == RegisterType::UniformGpr && !AcceptsUniform)
    return fail(Op.getSupport(Attr::ToUniform), O.Span,
                Messages::WrongDestination, Needed);
  if (!R.isGeneral() || R.Width != getWidth())
    return fail(O.Span, Messages::WrongDestination, Needed);
  F::Dst.set(Word, getRegisterNumber(R));
  // The first register is counted anyway, so a length of 4 adds 3 more. completeModifiers() has
  // already called expectLength().
  return countRegisterUse(R, getWidth(), O.Span, Length - 1, "length");
}

bool ImageAnalyzer::analyzeCoordinates(const Operand &O) {
  RegisterOperand R;
  if (!getNamedRegister(O, R, Messages::WrongSourceRegister, 1, "a register"))
    return false;
  if (R.Width == Precision::None)
    return fail(O.Span, Messages::WrongSourceRegister, 1, "a register");
  encodeSource1(getRegisterNumber(R), R.Width);
  // The value of the dimension modifier doubles as the number of further coordinate registers:
  // value 2 covers three registers.
  return expectFullSource1(R.Width, O.Span, Messages::WrongSourceRegister) &&
         countRegisterUse(R, R.Width, O.Span, given(Slot::Dimension).Value,
                          "additional dimensions");
}

//===----------------------------------------------------------------------===//
// Blocks
//===----------------------------------------------------------------------===//

bool ImageAnalyzer::analyzeBlock() {
  // Bound before begin() runs and read only afterwards, so given() has to return a reference to
  // the slot, not a copy.
  const GivenModifier &Mode = given(Slot::Source2Mode);
  if (!begin(ModifierKind::Image) || !expectLength())
    return false;
  // Modes 0, 1, 4 and 5 pass; 2, 3, 6 and 7 leave a remainder of 2 or 3 and are reported.
  if (Mode.Value % 4 > 1 && !check(Mode.M->Span, Messages::NoBlockMode))
    return false;
  return expectOperands(3) && analyzeBlockData(S.Operands[0]) &&
         analyzeBlockCoordinates(S.Operands[1]) &&
         analyzeBlockSource2(S.Operands[2]);
}

bool ImageAnalyzer::analyzeBlockData(const Operand &O) {
  const bool IsUniform = Op.get(Attr::OnlyUniform).hasValue();
  const StringRef File = IsUniform ? "uGPR" : "GPR";
  RegisterOperand R;
  if (!getNamedRegister(O, R, Messages::WrongDestination,
                        ("a " + getName(getWidth()) + " " + File).str()))
    return false;
  // Written before the checks, as the result of check() decides whether the analysis goes on after
  // a mismatch.
  F::Dst.set(Word, getRegisterNumber(R));
  if (R.Type != (IsUniform ? RegisterType::UniformGpr : RegisterType::Gpr) &&
      !check(O.Span, Messages::WrongBlockRegister, getName(getWidth()), File))
    return false;
  if (!IsUniform && R.Width != getWidth() &&
      !check(O.Span, Messages::WrongBlockWidth, getName(getWidth()), File))
    return false;
  return countRegisterUse(R, getWidth(), O.Span, Length, "vector length");
}

bool ImageAnalyzer::analyzeBlockCoordinates(const Operand &O) {
  constexpr const char *Needed = "a  full uGPR";
  RegisterOperand R;
  if (!getNamedRegister(O, R, Messages::WrongSourceRegister, 1, Needed))
    return false;
  if (R.Width == Precision::None)
    return fail(O.Span, Messages::WrongSourceRegister, 1, Needed);
  encodeSource1(getRegisterNumber(R), R.Width);
  if (R.Width == Precision::Half)
    return expectFullSource1(R.Width, O.Span, Messages::WrongSourceRegister);
  return R.Type == RegisterType::UniformGpr ||
         fail(O.Span, Messages::WrongSourceRegister, 1,
              A.Generation == Mk6 ? "a uGPR" : "a full uGPR");
}

bool ImageAnalyzer::analyzeBlockSource2(const Operand &O) {
  if (!analyzeSource2(O, NumberName))
    return false;
  // analyzeSource2() has to run first, since the register number is read back from the instruction
  // word. Only modes 1 and 5 need a uniform register there.
  return given(Slot::Source2Mode).Value % 4 != 1 ||
         F::DstAddr.get(Word) >= RegisterNumber::FirstUniform ||
         fail(O.Span, Messages::WrongSource, 2,
              "a uGPR when using src2 modes 1 and 5 (uniform modes)");
}

//===----------------------------------------------------------------------===//
// Atomics and queries
//===----------------------------------------------------------------------===//

bool ImageAnalyzer::analyzeAtomic() {
  // The type has to be known before analyzeAtomicData(), which derives the number of registers
  // from it.
  return begin(ModifierKind::Image) &&
         (getTypeModifier() || fail(S.span(), Messages::NoDataType)) &&
         expectOperands(3) && analyzeAtomicData(S.Operands[0]) &&
         analyzeCoordinates(S.Operands[1]) &&
         analyzeSource2(S.Operands[2], NumberName);
}

/// Checks the register of an atomic's data: the old value, the new one and the
/// comparand, in consecutive registers.
bool ImageAnalyzer::analyzeAtomicData(const Operand &O) {
  RegisterOperand R;
  if (!getNamedRegister(O, R, Messages::WrongDestination, "a full GPR"))
    return false;
  if (R.Type != RegisterType::Gpr || R.Width != Precision::Full)
    return fail(O.Span, Messages::WrongDestination, "a full GPR");
  F::Dst.set(Word, getRegisterNumber(R));
  // Three values of one register each make 2 additional registers; three 64-bit values fill six
  // registers, which makes 5.
  return countRegisterUse(R, Precision::Full, O.Span, hasWideData() ? 5 : 2,
                          "additional count");
}

bool ImageAnalyzer::analyzeQuery() {
  if (!begin(ModifierKind::Image))
    return false;
  if (!getTypeModifier()) {
    // The default is stored before the message, so DataType is u32 whenever the query goes on
    // without a modifier.
    setDataType(LDSTDataType::U32);
    if (!check(S.span(), Messages::AssumedDataType))
      return false;
  } else if (DataType != LDSTDataType::U32 &&
             !check(getTypeModifier()->Span, Messages::OnlyWords)) {
    return false;
  }
  // A query has no coordinate operand, so source 1 gets the fixed number 0 and the second operand
  // is source 2.
  encodeSource1(0, Precision::Half);
  return expectOperands(2) && analyzeResult(S.Operands[0]) &&
         analyzeSource2(S.Operands[1], NumberName);
}

// Each entry function builds its own analyzer, so no slot or data type carries over from one
// instruction to the next.
#define ANALYSIS(NAME, STEP)                                                   \
  bool llvm::KGPU::Asm::NAME(AsmAnalyzer &A, const AsmInstruction &S,          \
                             ShaderInstruction &I) {                           \
    return ImageAnalyzer(A, S, I).STEP();                                      \
  }
ANALYSIS(analyze_ldstib, analyze)
ANALYSIS(analyze_ldstib_blk, analyzeBlock)
ANALYSIS(analyze_atomic_b, analyzeAtomic)
ANALYSIS(analyze_ldst_res, analyzeQuery)
