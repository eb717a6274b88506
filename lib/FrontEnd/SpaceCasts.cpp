//===- SpaceCasts.cpp - Casts between address spaces ----------------------===//

#include "FrontEnd/SpaceCasts.h"
#include "clang/AST/Type.h"
#include "clang/Lex/Preprocessor.h"
#include "clang/Sema/Sema.h"
#include "clang/Sema/SemaDiagnostic.h"

using namespace clang;

static LangAS getPointeeSpace(const Diagnostic &Info, unsigned Argument) {
  const auto Pointer = QualType::getFromOpaquePtr(
      reinterpret_cast<void *>(Info.getRawArg(Argument)));
  return Pointer->getPointeeType().getAddressSpace();
}

void SpaceCasts::learn(const Diagnostic &Info) {
  if (Info.getID() == diag::err_typecheck_incompatible_address_space &&
      Info.getRawArg(2) == Sema::AA_Casting && !Info.getRanges().empty())
    Casts[Info.getRanges()[0].getBegin()] = {getPointeeSpace(Info, 0),
                                             getPointeeSpace(Info, 1)};
}

void SpaceCastSteps::watchBrackets(const Token &T) {
  switch (T.getKind()) {
  case tok::l_paren:
    NamesSpace.push_back(false);
    break;
  case tok::r_paren:
    HasNamedSpace = NamesSpace.back();
    if (NamesSpace.size() > 1)
      NamesSpace.pop_back();
    NamesSpace.back() |= HasNamedSpace;
    break;
  case tok::kw___private:
  case tok::kw___global:
  case tok::kw___local:
  case tok::kw___constant:
  case tok::kw___generic:
    NamesSpace.back() = true;
    break;
  default:
    break;
  }
}

static void warn(Preprocessor &PP, const Token &Operand, LangAS From,
                 LangAS To) {
  DiagnosticsEngine &D = PP.getDiagnostics();
  D.Report(Operand.getLocation(),
           D.getCustomDiagID(DiagnosticsEngine::Warning,
                             "the cast names no address space, and leads from "
                             "%0 to %1 memory"))
      << Qualifiers::getAddrSpaceAsString(From)
      << Qualifiers::getAddrSpaceAsString(To);
}

void SpaceCastSteps::completeOne(Token &T) {
  const auto Found = Known.Casts.find(T.getLocation());
  if (Found == Known.Casts.end()) {
    watchBrackets(T);
    return;
  }
  const auto [From, To] = Found->second;
  const bool HasGeneric = PP.getLangOpts().OpenCLGenericAddressSpace;
  const LangAS Unnamed =
      HasGeneric ? LangAS::opencl_generic : LangAS::opencl_private;
  // What has no space of its own is private.
  if (To == Unnamed && From != LangAS::Default && !HasNamedSpace)
    warn(PP, T, From, To);
  watchBrackets(T);
  // Constant memory is no part of the generic space. Without that space, a
  // pointer's number is all there is.
  const bool IsNumber = !HasGeneric || From == LangAS::opencl_constant ||
                        To == LangAS::opencl_constant;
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
