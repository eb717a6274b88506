//===- DenormalOperands.cpp - Flush denormal constants to zero ------------===//
//
// The GPU flushes denormal floats to 0 in arithmetic. Clang folds some
// expressions itself, such as conditions and initial values, and would keep
// denormals there:
//
//   x = 1e-40f > 0   becomes   x = 0.0f > 0
//
//===----------------------------------------------------------------------===//

#include "FrontEnd/Checks.h"
#include "clang/AST/ASTContext.h"
#include "clang/AST/Expr.h"

using namespace clang;

static void flush(const ASTContext &Context, Expr *Operand) {
  Operand = Operand->IgnoreParenImpCasts();
  if (auto *Minus = dyn_cast<UnaryOperator>(Operand))
    Operand = Minus->getSubExpr()->IgnoreParenImpCasts();
  auto *Literal = dyn_cast<FloatingLiteral>(Operand);
  if (Literal && Literal->getValue().isDenormal() &&
      Literal->getType()->isSpecificBuiltinType(BuiltinType::Float))
    Literal->setValue(Context, llvm::APFloat::getZero(Literal->getSemantics()));
}

void clang::flushDenormalOperands(const ASTContext &Context, Stmt &Part) {
  auto *Operator = dyn_cast<BinaryOperator>(&Part);
  // Values that are only copied keep their bits.
  if (!Operator || Operator->isAssignmentOp() || Operator->isCommaOp())
    return;
  flush(Context, Operator->getLHS());
  flush(Context, Operator->getRHS());
}
