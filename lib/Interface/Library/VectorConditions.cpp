//===- VectorConditions.cpp - Logical operators of constant vectors -------===//
//
// Where `&&` or `||` of two vectors is true, the result is -1. Clang generates
// such code, but evaluates constant expressions to 1, which `?:` takes for
// false. And `!` of an unsigned vector is unsigned there. So the operands of
// constant expressions are compared with 0 first:
//
//   constant int4 both = a && b;   becomes   (a != 0) & (b != 0)
//
//===----------------------------------------------------------------------===//

#include "clang/AST/Expr.h"
#include "clang/Sema/Sema.h"

using namespace clang;

#define BINARY(PREFIX)                                                         \
  PREFIX##_ZN5clang4Sema10ActOnBinOpEPNS_5ScopeENS_14SourceLocationENS_3tok9TokenKindEPNS_4ExprES7_
#define UNARY(PREFIX)                                                          \
  PREFIX##_ZN5clang4Sema12ActOnUnaryOpEPNS_5ScopeENS_14SourceLocationENS_3tok9TokenKindEPNS_4ExprE

// ExprResult is a template, but has the ABI of a pointer.
#pragma clang diagnostic ignored "-Wreturn-type-c-linkage"

extern "C" ExprResult BINARY(__real_)(Sema *, Scope *, SourceLocation,
                                      tok::TokenKind, Expr *, Expr *);
extern "C" ExprResult UNARY(__real_)(Sema *, Scope *, SourceLocation,
                                     tok::TokenKind, Expr *);

/// Creates `(Operand != 0)`, whose type is \p Result. Only the parentheses have
/// a source range, which messages underline.
static Expr *compareWithZero(const ASTContext &Context, Expr *Operand,
                             QualType Result) {
  auto *Zero = new (Context)
      ImplicitValueInitExpr(Operand->getType().getUnqualifiedType());
  Expr *Comparison = BinaryOperator::Create(
      Context, Operand, Zero, BO_NE, Result, VK_PRValue, OK_Ordinary,
      Operand->getExprLoc(), FPOptionsOverride());
  return new (Context)
      ParenExpr(Operand->getBeginLoc(), Operand->getEndLoc(), Comparison);
}

static bool isConstantVector(const ASTContext &Context, const Expr *Value) {
  return Value && Value->getType()->isVectorType() &&
         !Value->isValueDependent() &&
         Value->isEvaluatable(Context, Expr::SE_AllowUndefinedBehavior);
}

extern "C" ExprResult BINARY(__wrap_)(Sema *S, Scope *Where, SourceLocation Loc,
                                      tok::TokenKind Kind, Expr *Left,
                                      Expr *Right) {
  const ExprResult Result = BINARY(__real_)(S, Where, Loc, Kind, Left, Right);
  auto *Operator = dyn_cast_or_null<BinaryOperator>(Result.get());
  if (!Operator || !Operator->isLogicalOp() ||
      !isConstantVector(S->Context, Operator))
    return Result;
  const QualType Type = Operator->getType();
  Operator->setLHS(compareWithZero(S->Context, Operator->getLHS(), Type));
  Operator->setRHS(compareWithZero(S->Context, Operator->getRHS(), Type));
  Operator->setOpcode(Operator->getOpcode() == BO_LAnd ? BO_And : BO_Or);
  return Result;
}

extern "C" ExprResult UNARY(__wrap_)(Sema *S, Scope *Where, SourceLocation Loc,
                                     tok::TokenKind Kind, Expr *Operand) {
  const ExprResult Result = UNARY(__real_)(S, Where, Loc, Kind, Operand);
  auto *Operator = dyn_cast_or_null<UnaryOperator>(Result.get());
  if (Operator && Operator->getOpcode() == UO_LNot &&
      Operator->getSubExpr()->getType()->hasUnsignedIntegerRepresentation() &&
      isConstantVector(S->Context, Operator))
    Operator->setSubExpr(compareWithZero(S->Context, Operator->getSubExpr(),
                                         Operator->getType()));
  return Result;
}
