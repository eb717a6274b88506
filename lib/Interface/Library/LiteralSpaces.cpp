//===- LiteralSpaces.cpp - Where the variables of literals are ------------===//
//
// `&(point){1, 2}` is the address of a variable without a name. Before
// OpenCL C 2.0, pointers lead to private memory where they name no other, but
// Clang gives private memory only to variables that have a name.
//
//===----------------------------------------------------------------------===//

#include "clang/Sema/Sema.h"

using namespace clang;

#define LITERAL(PREFIX)                                                        \
  PREFIX##_ZN5clang4Sema20ActOnCompoundLiteralENS_14SourceLocationENS_9OpaquePtrINS_8QualTypeEEES1_PNS_4ExprE

// C has no templates, but these are returned like pointers.
#pragma clang diagnostic ignored "-Wreturn-type-c-linkage"

extern "C" ExprResult LITERAL(__real_)(Sema *, SourceLocation, ParsedType,
                                       SourceLocation, Expr *);

extern "C" ExprResult LITERAL(__wrap_)(Sema *S, SourceLocation Start,
                                       ParsedType Parsed, SourceLocation End,
                                       Expr *Value) {
  ASTContext &Context = S->Context;
  QualType Type = Sema::GetTypeFromParser(Parsed);
  if (Context.getLangOpts().OpenCLGenericAddressSpace ||
      !S->CurContext->isFunctionOrMethod() || Type.hasAddressSpace())
    return LITERAL(__real_)(S, Start, Parsed, End, Value);
  Type = Context.getAddrSpaceQualType(Type, LangAS::opencl_private);
  // The space of an array stands on its elements.
  if (Type->isArrayType())
    Type = QualType(Context.getAsArrayType(Type), 0);
  return S->BuildCompoundLiteralExpr(
      Start, Context.getTrivialTypeSourceInfo(Type, Start), End, Value);
}
