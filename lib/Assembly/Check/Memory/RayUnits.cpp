//===- RayUnits.cpp - Check ray-tracing instructions ----------------------===//

#include "Assembly/Check/Analyses.h"
#include "Assembly/Check/Memory/LDSTAnalyzer.h"
#include "Assembly/Encode/Sources.h"

using namespace llvm;
using namespace llvm::KGPU::Asm;

using F = CInstrIsaLDST;

namespace {
// Checks the two kinds of ray-tracing instructions, intersection tests and tree traversal, and
// encodes their registers. Both begin with begin(), which allows no modifiers and fixes the number
// of operands, and then pass each register operand to analyzeRegister() with its field and the
// number of consecutive registers it stands for. The address of an intersection is the exception
// and has its own step. Because the steps are joined by &&, the first operand that fails ends the
// analysis.
class RayAnalyzer : LDSTAnalyzer {
public:
  using LDSTAnalyzer::LDSTAnalyzer;
  bool analyzeIntersection();
  bool analyzeTraversal();

private:
  bool begin(unsigned NumOperands);
  bool analyzeAddress(const Operand &O);
  bool analyzeRegister(const Operand &O, BitField Field, unsigned Count,
                       const Message &Wrong, unsigned Number);
  bool analyzeSource(unsigned Number, BitField Field, unsigned Count);
  bool analyzeTreeRegister(const Operand &O, BitField Field, unsigned Count,
                           bool IsResult, unsigned Number);
};
} // namespace

bool RayAnalyzer::begin(unsigned NumOperands) {
  if (!analyzeCommonPrefixes())
    return false;
  // The first modifier is reported, whatever it is, as these instructions take none.
  if (!S.Modifiers.empty())
    return fail(S.Modifiers.front().Span, Messages::AnyModifier);
  return expectOperands(NumOperands);
}

/// Checks the first of \p Count consecutive registers.
bool RayAnalyzer::analyzeRegister(const Operand &O, BitField Field,
                                  unsigned Count, const Message &Wrong,
                                  unsigned Number) {
  RegisterOperand R;
  if (!getNamedRegister(O, R, Wrong, Number))
    return false;
  Field.set(Word, getRegisterNumber(R));
  // The operand names the first register and the rest are implied: a count of 5 passes 4
  // additional ones. The description is left empty for a single register, as there is no addition
  // to explain.
  return countRegisterUse(R, Precision::Full, O.Span, Count - 1,
                          Count > 1 ? "additional count" : "");
}

//===----------------------------------------------------------------------===//
// Intersections
//===----------------------------------------------------------------------===//

bool RayAnalyzer::analyzeIntersection() {
  // The result takes 5 registers from operand 0 and the address is operand 1. Sources 0 to 2
  // follow with 1, 8 and 1 registers; the last of them is encoded in DstAddr.
  return begin(5) &&
         expectNoFlags(S.Operands[0], Messages::OnlyDestinationWithFlags) &&
         analyzeRegister(S.Operands[0], F::Dst, 5,
                         Messages::DestinationNoRegister, 0) &&
         analyzeAddress(S.Operands[1]) && analyzeSource(0, F::Src0, 1) &&
         analyzeSource(1, F::Src1, 8) && analyzeSource(2, F::DstAddr, 1);
}

bool RayAnalyzer::analyzeAddress(const Operand &O) {
  if (!expectNoFlags(O, Messages::AddressWithFlags))
    return false;
  const auto *M = O.as<MemoryAccess>();
  // The address has to contain a register: an access without a base is refused along with operands
  // that are no memory access.
  if (!M || !M->Base)
    return fail(O.Span, Messages::AddressNoRegister);
  RegisterOperand Base;
  if (!getRegister(M->Base->Value, O.Span, Base))
    return false;
  F::Src0Addr.set(Word, getRegisterNumber(Base));
  // Marks a base in the constant file, since Src0Addr receives just a register number.
  F::ConstBase.set(Word, Base.Type == RegisterType::Constant);
  // The flag serves as a number: with wide addresses the base takes one register more, otherwise
  // none.
  return countRegisterUse(Base, Precision::Full, O.Span, A.HasWideAddresses,
                          "additional count");
}

bool RayAnalyzer::analyzeSource(unsigned Number, BitField Field,
                                unsigned Count) {
  // Sources are counted from 0 after the destination and the address, so source 0 is operand 2.
  const Operand &O = S.Operands[Number + 2];
  return expectNoSourceFlags(O, Number) &&
         analyzeRegister(O, Field, Count, Messages::SourceNoRegister, Number);
}

//===----------------------------------------------------------------------===//
// Tree traversal
//===----------------------------------------------------------------------===//

bool RayAnalyzer::analyzeTraversal() {
  // Sizes in registers: both the first result and the first source take 12, so the registers up to
  // 11 after the named one are counted, too.
  constexpr unsigned NodeSize = 12, RaySize = 3;
  // The second result is a single register and is encoded in DstAddr. Results and sources are
  // numbered separately, each from 0, for the messages.
  return begin(4) &&
         analyzeTreeRegister(S.Operands[0], F::Dst, NodeSize, true, 0) &&
         analyzeTreeRegister(S.Operands[1], F::DstAddr, 1, true, 1) &&
         analyzeTreeRegister(S.Operands[2], F::Src0, NodeSize, false, 0) &&
         analyzeTreeRegister(S.Operands[3], F::Src1, RaySize, false, 1);
}

bool RayAnalyzer::analyzeTreeRegister(const Operand &O, BitField Field,
                                      unsigned Count, bool IsResult,
                                      unsigned Number) {
  // IsResult selects the messages and has no effect on the encoding or on what is accepted.
  const Message &Wrong = IsResult ? Messages::TreeResultNotGeneral
                                  : Messages::TreeSourceNotGeneral;
  const Message &Flagged =
      IsResult ? Messages::TreeResultWithFlags : Messages::TreeSourceWithFlags;
  if (!expectNoFlags(O, Flagged, Number))
    return false;
  const auto *Named = O.as<AsmRegister>();
  // An operand that is no register passes this test on purpose: analyzeRegister() then reports it
  // with the same message.
  if (Named && Named->Type != AsmRegisterType::R &&
      Named->Type != AsmRegisterType::Hr)
    return fail(O.Span, Wrong, Number);
  return analyzeRegister(O, Field, Count, Wrong, Number);
}

#define ANALYSIS(NAME, STEP)                                                   \
  bool llvm::KGPU::Asm::NAME(AsmAnalyzer &A, const AsmInstruction &S,          \
                             ShaderInstruction &I) {                           \
    return RayAnalyzer(A, S, I).STEP();                                        \
  }
ANALYSIS(analyze_rtu, analyzeIntersection)
ANALYSIS(analyze_ttu, analyzeTraversal)
