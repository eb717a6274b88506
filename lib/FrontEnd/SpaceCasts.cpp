//===- SpaceCasts.cpp - Allow casts between disjoint address spaces -------===//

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

void SpaceCasts::record(const Diagnostic &Info) {
  if (Info.getID() == diag::err_typecheck_incompatible_address_space &&
      Info.getRawArg(2) == Sema::AA_Casting && !Info.getRanges().empty())
    Casts[Info.getRanges()[0].getBegin()] = {getPointeeSpace(Info, 0),
                                             getPointeeSpace(Info, 1)};
}

void SpaceCastInserter::trackParentheses(const Token &T) {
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

void SpaceCastInserter::insertCast(Token &T) {
  const auto Found = Recorded.Casts.find(T.getLocation());
  if (Found == Recorded.Casts.end()) {
    trackParentheses(T);
    return;
  }
  const auto [From, To] = Found->second;
  const bool HasGeneric = PP.getLangOpts().OpenCLGenericAddressSpace;
  const LangAS Unnamed =
      HasGeneric ? LangAS::opencl_generic : LangAS::opencl_private;
  // A pointee without an address space is in private memory.
  if (To == Unnamed && From != LangAS::Default && !HasNamedSpace)
    warn(PP, T, From, To);
  trackParentheses(T);
  // The generic address space doesn't include constant memory, and older
  // language versions have none: casts to an integer instead.
  const bool UseInteger = !HasGeneric || From == LangAS::opencl_constant ||
                          To == LangAS::opencl_constant;
  const auto MakeToken = [Loc = T.getLocation()](tok::TokenKind Kind) {
    Token New;
    New.startToken();
    New.setKind(Kind);
    New.setLocation(Loc);
    return New;
  };
  const auto MakeWord = [&](const char *Word) {
    IdentifierInfo *Name = PP.getIdentifierInfo(Word);
    Token New = MakeToken(Name->getTokenID());
    New.setIdentifierInfo(Name);
    return New;
  };
  constexpr unsigned Count = 5;
  auto Rest = std::make_unique<Token[]>(Count);
  Rest[0] = MakeWord(UseInteger ? "unsigned" : "__generic");
  Rest[1] = MakeWord(UseInteger ? "long" : "void");
  Rest[2] = UseInteger ? MakeWord("int") : MakeToken(tok::star);
  Rest[3] = MakeToken(tok::r_paren);
  Rest[4] = T;
  PP.EnterTokenStream(std::move(Rest), Count, /*DisableMacroExpansion=*/true,
                      /*IsReinject=*/true);
  T = MakeToken(tok::l_paren);
}
