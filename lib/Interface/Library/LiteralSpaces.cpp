//===- LiteralSpaces.cpp - Put unnamed variables into private memory ------===//
//
// Compound literals such as `&(point){1, 2}` are variables without a name, and
// so are arrays in a returned structure: `sum(rotate(p).rows)`. Before OpenCL C
// 2.0, pointers without an address space are private, but Clang only assigns
// that address space to variables with a name.
//
//===----------------------------------------------------------------------===//

#include "clang/Sema/Sema.h"

using namespace clang;

#define LITERAL(PREFIX)                                                        \
  PREFIX##_ZN5clang4Sema20ActOnCompoundLiteralENS_14SourceLocationENS_9OpaquePtrINS_8QualTypeEEES1_PNS_4ExprE
#define MEMBER(PREFIX)                                                         \
  PREFIX##_ZN5clang4Sema21ActOnMemberAccessExprEPNS_5ScopeEPNS_4ExprENS_14SourceLocationENS_3tok9TokenKindERNS_12CXXScopeSpecES5_RNS_13UnqualifiedIdEPNS_4DeclE

// ExprResult is a template, but has the ABI of a pointer.
#pragma clang diagnostic ignored "-Wreturn-type-c-linkage"

extern "C" ExprResult LITERAL(__real_)(Sema *, SourceLocation, ParsedType,
                                       SourceLocation, Expr *);
extern "C" ExprResult MEMBER(__real_)(Sema *, Scope *, Expr *, SourceLocation,
                                      tok::TokenKind, CXXScopeSpec &,
                                      SourceLocation, UnqualifiedId &, Decl *);

static bool needsPrivateSpace(const Sema &S, QualType Type) {
  return !S.getLangOpts().OpenCLGenericAddressSpace &&
         S.CurContext->isFunctionOrMethod() && !Type.hasAddressSpace();
}

static QualType getPrivate(ASTContext &Context, QualType Type) {
  Type = Context.getAddrSpaceQualType(Type, LangAS::opencl_private);
  // The address space of an array is that of its elements.
  return Type->isArrayType() ? QualType(Context.getAsArrayType(Type), 0) : Type;
}

extern "C" ExprResult LITERAL(__wrap_)(Sema *S, SourceLocation Start,
                                       ParsedType Parsed, SourceLocation End,
                                       Expr *Value) {
  const QualType Type = Sema::GetTypeFromParser(Parsed);
  if (!needsPrivateSpace(*S, Type))
    return LITERAL(__real_)(S, Start, Parsed, End, Value);
  return S->BuildCompoundLiteralExpr(
      Start,
      S->Context.getTrivialTypeSourceInfo(getPrivate(S->Context, Type), Start),
      End, Value);
}

extern "C" ExprResult MEMBER(__wrap_)(Sema *S, Scope *Where, Expr *Base,
                                      SourceLocation Place, tok::TokenKind Kind,
                                      CXXScopeSpec &Names,
                                      SourceLocation Template,
                                      UnqualifiedId &Name, Decl *Other) {
  const ExprResult Member = MEMBER(__real_)(S, Where, Base, Place, Kind, Names,
                                            Template, Name, Other);
  if (Member.isUsable() && Member.get()->isPRValue() &&
      Member.get()->getType()->isArrayType() &&
      needsPrivateSpace(*S, Member.get()->getType()))
    Member.get()->setType(getPrivate(S->Context, Member.get()->getType()));
  return Member;
}
