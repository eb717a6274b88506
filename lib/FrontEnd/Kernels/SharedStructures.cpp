//===- SharedStructures.cpp - Pointers in structures that hosts share -----===//

#include "FrontEnd/Kernels/SharedStructures.h"
#include "IR/AddressSpaces.h"
#include "clang/AST/ASTContext.h"
#include "clang/AST/Attr.h"
#include "clang/AST/Decl.h"
#include "clang/AST/Expr.h"

using namespace clang;

static bool isPrivatePointer(const FieldDecl &Field) {
  const auto *Pointer = Field.getType()->getAs<PointerType>();
  return Pointer && Field.getASTContext().getTargetAddressSpace(
                        Pointer->getPointeeType().getAddressSpace()) ==
                        llvm::PRIVATE_ADDR_SPACE;
}

static void alignLikePointer(FieldDecl &Field) {
  ASTContext &Context = Field.getASTContext();
  const llvm::APInt Bytes(Context.getIntWidth(Context.IntTy), 8);
  Field.addAttr(AlignedAttr::CreateImplicit(
      Context, /*IsAlignmentExpr=*/true,
      IntegerLiteral::Create(Context, Bytes, Context.IntTy,
                             Field.getLocation())));
}

void SharedStructures::HandleTagDeclDefinition(TagDecl *D) {
  const auto *Record = dyn_cast<RecordDecl>(D);
  if (!Record || Record->hasAttr<PackedAttr>())
    return;
  bool IsBehindPointer = false;
  for (FieldDecl *Field : Record->fields()) {
    const bool IsPointer = isPrivatePointer(*Field);
    if (IsPointer || IsBehindPointer)
      alignLikePointer(*Field);
    IsBehindPointer = IsPointer;
  }
}
