//===- AccessQualifiers.cpp - Qualify images, pipes and samplers ----------===//
//
// For Clang, images and pipes without an access qualifier are read-only, also
// in a typedef:
//
//   typedef image2d_t image;
//   kernel void blur(read_only image from, write_only image to) { ... }
//
// It reports that `from` repeats the qualifier, and that `to` has two different
// ones. Only a typedef with a qualifier of its own prohibits another one.
//
// Samplers at file level are in constant memory, also without a qualifier, for
// which Clang reports an error.
//
//===----------------------------------------------------------------------===//

#include "clang/AST/Attr.h"
#include "clang/Sema/DeclSpec.h"
#include "clang/Sema/ParsedAttr.h"
#include "clang/Sema/Sema.h"

using namespace clang;

#define DECLARED_TYPE(PREFIX)                                                  \
  PREFIX##_ZN5clang4Sema20GetTypeForDeclaratorERNS_10DeclaratorEPNS_5ScopeE

extern "C" TypeSourceInfo *DECLARED_TYPE(__real_)(Sema *, Declarator &,
                                                  Scope *);

static SmallVector<ParsedAttr *, 2> findQualifiers(DeclSpec &Spec) {
  SmallVector<ParsedAttr *, 2> Found;
  for (ParsedAttr &Attribute : Spec.getAttributes())
    if (Attribute.getKind() == ParsedAttr::AT_OpenCLAccess &&
        !Attribute.isInvalid())
      Found.push_back(&Attribute);
  return Found;
}

/// Whether \p Type is a typedef of an image or a pipe, and neither it nor any
/// typedef in its definition has an access qualifier.
static bool isUnqualified(QualType Type) {
  const auto *Typedef = Type->getAs<TypedefType>();
  if (!Typedef || !(Type->isImageType() || Type->isPipeType()))
    return false;
  for (; Typedef; Typedef = Typedef->desugar()->getAs<TypedefType>())
    if (Typedef->getDecl()->hasAttr<OpenCLAccessAttr>())
      return false;
  return true;
}

/// Returns the image or pipe in \p Type, which is read-only, with \p Access.
static QualType getObject(ASTContext &Context, QualType Type,
                          const ParsedAttr &Access) {
  const auto Spelling =
      OpenCLAccessAttr::Spelling(Access.getSemanticSpelling());
  if (Spelling == OpenCLAccessAttr::Keyword_read_only)
    return Type;
  const bool IsWriteOnly = Spelling == OpenCLAccessAttr::Keyword_write_only;
  // Clang reports read_write pipes.
  if (const auto *Pipe = Type->getAs<PipeType>())
    return IsWriteOnly ? Context.getWritePipeType(Pipe->getElementType())
                       : Type;
  switch (Type->castAs<BuiltinType>()->getKind()) {
#define GENERIC_IMAGE_TYPE(NAME, ID)                                           \
  case BuiltinType::ID##RO:                                                    \
    return IsWriteOnly ? Context.ID##WOTy : Context.ID##RWTy;
#include "clang/Basic/OpenCLImageTypes.def"
  default:
    return Type;
  }
}

/// Returns the typedef \p Type with \p Access. It keeps its name, which
/// diagnostics and the records of kernels contain.
static QualType qualify(ASTContext &Context, QualType Type,
                        const ParsedAttr &Access) {
  const QualType Object = getObject(Context, Type, Access);
  if (Object == Type)
    return Type;
  const TypedefNameDecl &Given = *Type->castAs<TypedefType>()->getDecl();
  return Context.getTypedefType(TypedefDecl::Create(
      Context, Context.getTranslationUnitDecl(), Given.getBeginLoc(),
      Given.getLocation(), Given.getIdentifier(),
      Context.getTrivialTypeSourceInfo(
          Context.getQualifiedType(Object, Type.getQualifiers()))));
}

/// Returns the type of \p D with the access qualifiers of the declaration.
static TypeSourceInfo *getQualifiedType(Sema *S, Declarator &D, Scope *Place) {
  DeclSpec &Spec = D.getMutableDeclSpec();
  const SmallVector<ParsedAttr *, 2> Qualifiers = findQualifiers(Spec);
  if (Qualifiers.empty() || Spec.getTypeSpecType() != TST_typename)
    return DECLARED_TYPE(__real_)(S, D, Place);
  const ParsedType Parsed = Spec.getRepAsType();
  const QualType Given = Sema::GetTypeFromParser(Parsed);
  if (!isUnqualified(Given))
    return DECLARED_TYPE(__real_)(S, D, Place);

  Spec.UpdateTypeRep(
      ParsedType::make(qualify(S->Context, Given, *Qualifiers.front())));
  // Ignored for the type, but not for the declaration, where Clang reports
  // several qualifiers.
  for (const ParsedAttr *Qualifier : Qualifiers)
    Qualifier->setInvalid(true);
  TypeSourceInfo *Type = DECLARED_TYPE(__real_)(S, D, Place);
  for (const ParsedAttr *Qualifier : Qualifiers)
    Qualifier->setInvalid(false);
  // Other declarators may follow.
  Spec.UpdateTypeRep(Parsed);
  return Type;
}

extern "C" TypeSourceInfo *DECLARED_TYPE(__wrap_)(Sema *S, Declarator &D,
                                                  Scope *Place) {
  TypeSourceInfo *Given = getQualifiedType(S, D, Place);
  const QualType Type = Given->getType();
  if (D.getContext() != DeclaratorContext::File || !Type->isSamplerT() ||
      D.getDeclSpec().getStorageClassSpec() == DeclSpec::SCS_typedef ||
      Type.isConstQualified() || Type.getQualifiers().hasAddressSpace())
    return Given;
  return S->Context.getTrivialTypeSourceInfo(
      S->Context.getAddrSpaceQualType(Type, LangAS::opencl_constant),
      D.getBeginLoc());
}
