//===- ZeroDivisors.cpp - Allow divisions of integers by zero -------------===//
//
// In OpenCL C, dividing an integer by zero gives an unspecified value, and has
// no other effect. InstCombine takes it for undefined: in
//
//   int n = valid ? count : 0, mean = sum / n;
//
// it assumes that `valid` is true, also where the kernel stores it.
//
//===----------------------------------------------------------------------===//

#include "llvm/IR/InstrTypes.h"
#include "llvm/IR/PatternMatch.h"

using namespace llvm;
using namespace llvm::PatternMatch;

/// Returns a divisor that gives the same results where \p Divisor isn't zero.
static Value *avoidZero(Value *Divisor) {
  Value *Other;
  return match(Divisor, m_Select(m_Value(), m_Zero(), m_Value(Other))) ||
                 match(Divisor, m_Select(m_Value(), m_Value(Other), m_Zero()))
             ? Other
             : Divisor;
}

#define WRAP_VISITOR(FUNCTION)                                                 \
  extern "C" Instruction *__real_##FUNCTION(void *Combiner,                    \
                                            BinaryOperator &Division);         \
  extern "C" Instruction *__wrap_##FUNCTION(void *Combiner,                    \
                                            BinaryOperator &Division) {        \
    Value *Divisor = avoidZero(Division.getOperand(1));                        \
    if (Divisor == Division.getOperand(1))                                     \
      return __real_##FUNCTION(Combiner, Division);                            \
    Division.setOperand(1, Divisor);                                           \
    return &Division;                                                          \
  }

WRAP_VISITOR(_ZN4llvm16InstCombinerImpl9visitSDivERNS_14BinaryOperatorE)
WRAP_VISITOR(_ZN4llvm16InstCombinerImpl9visitUDivERNS_14BinaryOperatorE)
WRAP_VISITOR(_ZN4llvm16InstCombinerImpl9visitSRemERNS_14BinaryOperatorE)
WRAP_VISITOR(_ZN4llvm16InstCombinerImpl9visitURemERNS_14BinaryOperatorE)
