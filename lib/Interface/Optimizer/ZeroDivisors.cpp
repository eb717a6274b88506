//===- ZeroDivisors.cpp - Allow divisions of integers by zero -------------===//
//
// In OpenCL C, dividing an integer by zero gives an unspecified value, and has
// no other effect. LLVM takes it for undefined, and then also
//
//   - `valid`, which InstCombine assumes to be true in
//       int n = valid ? count : 0, mean = sum / n;
//   - what is computed from it, such as the result of this loop, when unrolled:
//       for (n = 0; n < 3; ++n) bits |= sum % n & (n ? 255 : 0);
//   - the other elements of a vector:
//       int4 n = (int4)(0, 1, 2, 3), means = n != 0 ? sum / n : 0;
//
// Here, LLVM divides by 1 instead of a constant zero.
//
//===----------------------------------------------------------------------===//

#include "Interface/Optimizer/ZeroDivisors.h"
#include "IR/ValueSearch.h"
#include "llvm/Analysis/InstructionSimplify.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/PatternMatch.h"

using namespace llvm;
using namespace llvm::PatternMatch;

#define SIMPLIFY(PREFIX)                                                       \
  PREFIX##_ZN4llvm13SimplifyBinOpEjPNS_5ValueES1_RKNS_13SimplifyQueryE
#define FOLD(PREFIX)                                                           \
  PREFIX##_ZN4llvm29ConstantFoldBinaryInstructionEjPNS_8ConstantES1_

extern "C" Value *SIMPLIFY(__real_)(unsigned Opcode, Value *X, Value *Y,
                                    const SimplifyQuery &Query);
extern "C" Constant *FOLD(__real_)(unsigned Opcode, Constant *X, Constant *Y);

//===----------------------------------------------------------------------===//
// Constant divisors
//===----------------------------------------------------------------------===//

/// Returns the elements of a constant vector, or none for other values.
static SmallVector<Constant *, 16> getElements(const Value &V) {
  const auto *Vector = dyn_cast<Constant>(&V);
  const auto *Type = dyn_cast<FixedVectorType>(V.getType());
  SmallVector<Constant *, 16> Elements;
  for (unsigned N = 0; Vector && Type && N != Type->getNumElements(); ++N)
    if (Constant *Element = Vector->getAggregateElement(N))
      Elements.push_back(Element);
    else
      return {};
  return Elements;
}

static bool isZeroOrUndef(const Constant *Element) {
  return Element->isNullValue() || isa<UndefValue>(Element);
}

/// Returns a divisor that gives the same results where \p Divisor isn't zero.
static Value *replaceZeros(Value *Divisor) {
  Value *Other;
  if (match(Divisor, m_Select(m_Value(), m_Zero(), m_Value(Other))) ||
      match(Divisor, m_Select(m_Value(), m_Value(Other), m_Zero())))
    return Other;
  if (match(Divisor, m_Zero()) || isa<UndefValue>(Divisor))
    return ConstantInt::get(Divisor->getType(), 1);
  SmallVector<Constant *, 16> Elements = getElements(*Divisor);
  if (none_of(Elements, isZeroOrUndef))
    return Divisor;
  std::replace_if(Elements.begin(), Elements.end(), isZeroOrUndef,
                  ConstantInt::get(Divisor->getType()->getScalarType(), 1));
  return ConstantVector::get(Elements);
}

/// Whether \p Divisor is a select or PHI with a constant vector in which only
/// some elements are zero. LLVM simplifies the division by each of its values.
static bool mayChooseZeros(const Value &Divisor) {
  if (!isa<SelectInst, PHINode>(Divisor) || !Divisor.getType()->isVectorTy())
    return false;
  bool HasZeros = false;
  const auto Judge = [&](const Value &Source) {
    if (Source.getType() != Divisor.getType())
      return KGPU::Verdict::Accepted;
    if (isa<SelectInst, PHINode>(Source))
      return KGPU::Verdict::Open;
    const SmallVector<Constant *, 16> Elements = getElements(Source);
    HasZeros |=
        any_of(Elements, isZeroOrUndef) && !all_of(Elements, isZeroOrUndef);
    return HasZeros ? KGPU::Verdict::Refused : KGPU::Verdict::Accepted;
  };
  constexpr unsigned MaxSources = 16;
  KGPU::acceptsSources(Divisor, Judge, MaxSources);
  return HasZeros;
}

/// Passes query the quotient for a certain value of an operand, and compare it
/// with the other operand of a select:
///
///   int q = 100 / n;
///   out[i] = n ? q : 100;
///
/// The GPU's result of 100 / 0 isn't that of 100 / 1, so this returns null.
extern "C" Value *SIMPLIFY(__wrap_)(unsigned Opcode, Value *X, Value *Y,
                                    const SimplifyQuery &Query) {
  const bool IsUnknown = Instruction::isIntDivRem(Opcode) &&
                         (mayChooseZeros(*Y) || replaceZeros(Y) != Y);
  return IsUnknown ? nullptr : SIMPLIFY(__real_)(Opcode, X, Y, Query);
}

Value *KGPU::simplifyDivision(const Instruction &Division,
                              const SimplifyQuery &Query) {
  Value *Divisor = Division.getOperand(1);
  return mayChooseZeros(*Divisor)
             ? nullptr
             : SIMPLIFY(__real_)(Division.getOpcode(), Division.getOperand(0),
                                 replaceZeros(Divisor), Query);
}

bool KGPU::isUndefinedDivision(unsigned Opcode, Constant *X, Constant *Y) {
  return isa_and_nonnull<PoisonValue>(FOLD(__real_)(Opcode, X, Y));
}

Constant *KGPU::foldDivision(unsigned Opcode, Constant *X, Constant *Y) {
  SmallVector<Constant *, 16> Elements = getElements(*X);
  const SmallVector<Constant *, 16> Divisors = getElements(*Y);
  if (Elements.empty() || Divisors.empty()) {
    Constant *Result = FOLD(__real_)(Opcode, X, Y);
    if (!isa_and_nonnull<PoisonValue>(Result))
      return Result;
    const bool IsRemainder =
        Opcode == Instruction::SRem || Opcode == Instruction::URem;
    return IsRemainder ? Constant::getNullValue(X->getType()) : X;
  }
  for (unsigned N = 0; N != Elements.size(); ++N)
    Elements[N] = ConstantExpr::get(Opcode, Elements[N], Divisors[N]);
  return ConstantVector::get(Elements);
}

//===----------------------------------------------------------------------===//
// InstCombine
//===----------------------------------------------------------------------===//

/// Like replaceZeros, but may insert a maximum before \p Division.
static Value *avoidZero(BinaryOperator &Division) {
  Value *Divisor = Division.getOperand(1), *Other = replaceZeros(Divisor);
  return Other == Divisor && mayChooseZeros(*Divisor)
             ? IRBuilder<>(&Division).CreateBinaryIntrinsic(
                   Intrinsic::umax, Divisor,
                   ConstantInt::get(Divisor->getType(), 1))
             : Other;
}

#define WRAP_VISITOR(FUNCTION)                                                 \
  extern "C" Instruction *__real_##FUNCTION(void *Combiner,                    \
                                            BinaryOperator &Division);         \
  extern "C" Instruction *__wrap_##FUNCTION(void *Combiner,                    \
                                            BinaryOperator &Division) {        \
    Value *Divisor = avoidZero(Division);                                      \
    if (Divisor == Division.getOperand(1))                                     \
      return __real_##FUNCTION(Combiner, Division);                            \
    Division.setOperand(1, Divisor);                                           \
    return &Division;                                                          \
  }

WRAP_VISITOR(_ZN4llvm16InstCombinerImpl9visitSDivERNS_14BinaryOperatorE)
WRAP_VISITOR(_ZN4llvm16InstCombinerImpl9visitUDivERNS_14BinaryOperatorE)
WRAP_VISITOR(_ZN4llvm16InstCombinerImpl9visitSRemERNS_14BinaryOperatorE)
WRAP_VISITOR(_ZN4llvm16InstCombinerImpl9visitURemERNS_14BinaryOperatorE)
