//===- SpaceCasts.cpp - Casts between address spaces ----------------------===//

#include "FrontEnd/SpaceCasts.h"
#include "clang/AST/Type.h"
#include "clang/Lex/Preprocessor.h"
#include "clang/Sema/Sema.h"
#include "clang/Sema/SemaDiagnostic.h"

using namespace clang;

static bool isConstant(const Diagnostic &Info, unsigned Argument) {
  const auto Pointer = QualType::getFromOpaquePtr(
      reinterpret_cast<void *>(Info.getRawArg(Argument)));
  return Pointer->getPointeeType().getAddressSpace() == LangAS::opencl_constant;
}

void SpaceCasts::learn(const Diagnostic &Info) {
  if (Info.getID() != diag::err_typecheck_incompatible_address_space ||
      Info.getRawArg(2) != Sema::AA_Casting || Info.getRanges().empty())
    return;
  Casts[Info.getRanges()[0].getBegin()] =
      isConstant(Info, 0) || isConstant(Info, 1) ? Step::Number
                                                 : Step::GenericPointer;
}

void SpaceCasts::completeOne(Preprocessor &PP, Token &T) const {
  const auto Found = Casts.find(T.getLocation());
  if (Found == Casts.end())
    return;
  // Without the generic space, a pointer's number is all there is.
  const bool IsNumber = Found->second == Step::Number ||
                        !PP.getLangOpts().OpenCLGenericAddressSpace;
  const auto Make = [Place = T.getLocation()](tok::TokenKind Kind) {
    Token New;
    New.startToken();
    New.setKind(Kind);
    New.setLocation(Place);
    return New;
  };
  const auto MakeWord = [&](const char *Word) {
    IdentifierInfo *Name = PP.getIdentifierInfo(Word);
    Token New = Make(Name->getTokenID());
    New.setIdentifierInfo(Name);
    return New;
  };
  constexpr unsigned Count = 5;
  auto Rest = std::make_unique<Token[]>(Count);
  Rest[0] = MakeWord(IsNumber ? "unsigned" : "__generic");
  Rest[1] = MakeWord(IsNumber ? "long" : "void");
  Rest[2] = IsNumber ? MakeWord("int") : Make(tok::star);
  Rest[3] = Make(tok::r_paren);
  Rest[4] = T;
  PP.EnterTokenStream(std::move(Rest), Count, /*DisableMacroExpansion=*/true,
                      /*IsReinject=*/true);
  T = Make(tok::l_paren);
}
