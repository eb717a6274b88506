//===- ShortProducts.cpp - Multiply unsigned shorts as unsigned integers --===//
//
// C promotes a `ushort` to `int`, which a product of two may exceed. In
//
//   uint product = width * height;
//
// LLVM would assume that the product is below 2^31, and fold comparisons with
// larger numbers. Products that aren't converted to `uint` remain signed: that
// makes (x * y) >> 16 the upper half of all products.
//
//===----------------------------------------------------------------------===//

#include "FrontEnd/Checks.h"
#include "clang/AST/ASTContext.h"
#include "clang/AST/Expr.h"

using namespace clang;

static bool isPromotedShort(const Expr *E) {
  const auto *Promotion = dyn_cast<ImplicitCastExpr>(E);
  return Promotion && Promotion->getCastKind() == CK_IntegralCast &&
         Promotion->getSubExpr()->getType()->isSpecificBuiltinType(
             BuiltinType::UShort);
}

void clang::multiplyUnsigned(const ASTContext &Context, Stmt &Part) {
  auto *Cast = dyn_cast<CastExpr>(&Part);
  if (!Cast || Cast->getCastKind() != CK_IntegralCast ||
      !Cast->getType()->isSpecificBuiltinType(BuiltinType::UInt))
    return;
  Expr *Inner = Cast->getSubExpr();
  while (auto *Paren = dyn_cast<ParenExpr>(Inner))
    Inner = Paren->getSubExpr();
  auto *Product = dyn_cast<BinaryOperator>(Inner);
  if (!Product || Product->getOpcode() != BO_Mul ||
      !isPromotedShort(Product->getLHS()) ||
      !isPromotedShort(Product->getRHS()))
    return;
  for (Expr *E = Cast->getSubExpr(); E != Product;
       E = cast<ParenExpr>(E)->getSubExpr())
    E->setType(Context.UnsignedIntTy);
  for (Expr *E : {cast<Expr>(Product), Product->getLHS(), Product->getRHS()})
    E->setType(Context.UnsignedIntTy);
}
