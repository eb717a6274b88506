//===- DenormalOperands.cpp - What the GPU makes of denormal constants ----===//
//
// The GPU takes denormal floats for zero when it computes with them. Clang
// computes some expressions itself, such as conditions and initial values, and
// knows nothing of that.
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
  // What is only stored or chosen keeps its bits.
  if (!Operator || Operator->isAssignmentOp() || Operator->isCommaOp())
    return;
  flush(Context, Operator->getLHS());
  flush(Context, Operator->getRHS());
}
