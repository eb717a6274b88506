//===- PointerChecks.cpp - Rules for pointers into several spaces ---------===//

#include "FrontEnd/Checks.h"
#include "FrontEnd/Diagnostics/Messages.h"
#include "clang/AST/Expr.h"

using namespace clang;

void clang::checkPointerChoice(Sema &S, const Stmt &Part) {
  const auto *Choice = dyn_cast<ConditionalOperator>(&Part);
  if (!Choice || !Choice->getType()->isPointerType())
    return;
  const QualType First = Choice->getLHS()->IgnoreImpCasts()->getType(),
                 Second = Choice->getRHS()->IgnoreImpCasts()->getType();
  if (!First->isPointerType() || !Second->isPointerType())
    return;
  // A null pointer takes the type of the other one.
  for (Expr *Pointer : {Choice->getLHS(), Choice->getRHS()})
    if (Pointer->IgnoreImpCasts()->isNullPointerConstant(
            S.Context, Expr::NPC_NeverValueDependent))
      return;
  const Qualifiers Of1 = First->getPointeeType().getQualifiers(),
                   Of2 = Second->getPointeeType().getQualifiers();
  if (Of1.getAddressSpace() != Of2.getAddressSpace() &&
      (Of2.getCVRQualifiers() & ~Of1.getCVRQualifiers()))
    error(S, Choice->getQuestionLoc(),
          "incompatible address spaces (%0 and %1)")
        << First << Second << Choice->getLHS()->getSourceRange()
        << Choice->getRHS()->getSourceRange();
}

void clang::checkLabelAddress(Sema &S, const Stmt &Part) {
  if (isa<AddrLabelExpr>(Part))
    error(S, Part.getBeginLoc(), "labels have no address");
}
