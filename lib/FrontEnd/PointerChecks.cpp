//===- PointerChecks.cpp - Check conditional pointers and label addresses -===//

#include "FrontEnd/Checks.h"
#include "FrontEnd/Diagnostics/Messages.h"
#include "clang/AST/Expr.h"

using namespace clang;

void clang::checkConditionalPointers(Sema &S, const Stmt &Part) {
  const auto *Conditional = dyn_cast<ConditionalOperator>(&Part);
  if (!Conditional || !Conditional->getType()->isPointerType())
    return;
  const QualType First = Conditional->getLHS()->IgnoreImpCasts()->getType(),
                 Second = Conditional->getRHS()->IgnoreImpCasts()->getType();
  if (!First->isPointerType() || !Second->isPointerType())
    return;
  // A null pointer has the type of the other operand.
  for (Expr *Pointer : {Conditional->getLHS(), Conditional->getRHS()})
    if (Pointer->IgnoreImpCasts()->isNullPointerConstant(
            S.Context, Expr::NPC_NeverValueDependent))
      return;
  const Qualifiers FirstQualifiers = First->getPointeeType().getQualifiers(),
                   SecondQualifiers = Second->getPointeeType().getQualifiers();
  if (FirstQualifiers.getAddressSpace() != SecondQualifiers.getAddressSpace() &&
      (SecondQualifiers.getCVRQualifiers() &
       ~FirstQualifiers.getCVRQualifiers()))
    error(S, Conditional->getQuestionLoc(),
          "incompatible address spaces (%0 and %1)")
        << First << Second << Conditional->getLHS()->getSourceRange()
        << Conditional->getRHS()->getSourceRange();
}

void clang::checkLabelAddress(Sema &S, const Stmt &Part) {
  if (isa<AddrLabelExpr>(Part))
    error(S, Part.getBeginLoc(), "labels have no address");
}
