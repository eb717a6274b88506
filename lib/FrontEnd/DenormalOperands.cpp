//===- DenormalOperands.cpp - What the GPU makes of denormal constants ----===//
//
// The GPU takes denormal floats for zero when it computes with them. Clang
// computes some expressions itself, such as conditions and initial values, and
// knows nothing of that.
//
//===----------------------------------------------------------------------===//

#include "FrontEnd/Checks.h"
#include "clang/AST/RecursiveASTVisitor.h"

using namespace clang;

namespace {

class DenormalFlusher : public RecursiveASTVisitor<DenormalFlusher> {
  const ASTContext &Context;

public:
  explicit DenormalFlusher(const ASTContext &Context) : Context(Context) {}

  bool VisitBinaryOperator(BinaryOperator *Operator) {
    // What is only stored or chosen keeps its bits.
    if (!Operator->isAssignmentOp() && !Operator->isCommaOp()) {
      flush(Operator->getLHS());
      flush(Operator->getRHS());
    }
    return true;
  }

private:
  void flush(Expr *Operand) {
    Operand = Operand->IgnoreParenImpCasts();
    if (auto *Minus = dyn_cast<UnaryOperator>(Operand))
      Operand = Minus->getSubExpr()->IgnoreParenImpCasts();
    auto *Literal = dyn_cast<FloatingLiteral>(Operand);
    if (Literal && Literal->getValue().isDenormal() &&
        Literal->getType()->isSpecificBuiltinType(BuiltinType::Float))
      Literal->setValue(Context,
                        llvm::APFloat::getZero(Literal->getSemantics()));
  }
};

} // namespace

void clang::flushDenormalOperands(const ASTContext &Context, Decl *D) {
  DenormalFlusher(Context).TraverseDecl(D);
}
