//===- TokenChecks.cpp - Rules that single tokens break -------------------===//

#include "FrontEnd/Checks.h"
#include "FrontEnd/Diagnostics/Messages.h"
#include "FrontEnd/NextToken.h"
#include "FrontEnd/SpaceCasts.h"
#include "FrontEnd/VendorAttributes.h"
#include "Support/Recovery.h"
#include "Support/RequestThread.h"

using namespace clang;

namespace {

class TokenChecker {
public:
  explicit TokenChecker(Sema &S) : S(S) {}
  void check(Token &T);

private:
  void checkLongLong(const Token &T);
  void checkStorageClass(const Token &T);
  StringRef findQualifiedType(const Token &T) const;
  void checkObjectSpace(Token &T);
  void measure(const Token &T);
  const char *findExcess(const Token &T);

  Sema &S;
  bool AfterLong = false;
  bool Ended = false;
  unsigned NumTokens = 0;
  struct Level {
    unsigned Length = 0;     ///< in tokens, since the last comma or semicolon
    unsigned Dimensions = 0; ///< that follow each other directly
  };
  /// For each open bracket.
  SmallVector<Level, 32> Levels = {{}};
};

} // namespace

void TokenChecker::checkLongLong(const Token &T) {
  const bool IsLong = T.is(tok::kw_long);
  if (IsLong && AfterLong)
    error(S, T.getLocation(), "'long long' is unavailable in OpenCL");
  AfterLong = IsLong;
}

/// In C, too, `auto x = 0.5f` makes an integer.
void TokenChecker::checkStorageClass(const Token &T) {
  if (T.isOneOf(tok::kw_auto, tok::kw_register))
    S.Diag(T.getLocation(), diag::err_opencl_unknown_type_specifier)
        << S.getLangOpts().getOpenCLVersionString()
        << tok::getKeywordSpelling(T.getKind()) << /*storage class*/ 1;
}

/// The type that is declared with the qualifier \p T.
StringRef TokenChecker::findQualifiedType(const Token &T) const {
  SourceLocation Place = T.getLocation();
  while (const auto Next = findNextToken(Place, S.getPreprocessor())) {
    if (Next->isNot(tok::raw_identifier))
      break;
    const StringRef Word = Next->getRawIdentifier();
    if (!Word.ltrim('_').startswith("read_") &&
        !Word.ltrim('_').startswith("write_") && Word != "const")
      return Word;
    Place = Next->getLocation();
  }
  return {};
}

/// Samplers always lie in constant memory and images in global memory, so that
/// a program may say so. For Clang it would place a parameter itself there.
void TokenChecker::checkObjectSpace(Token &T) {
  if (!T.isOneOf(tok::kw___constant, tok::kw___global, tok::kw___local))
    return;
  const StringRef Type = findQualifiedType(T);
  const auto Replace = [&](tok::TokenKind Kind, const char *Word) {
    T.setKind(Kind);
    T.setIdentifierInfo(S.getPreprocessor().getIdentifierInfo(Word));
  };
  if (Type == "sampler_t") {
    // Outside of functions a "const" may stand beside it, which is not to be
    // there twice.
    if (T.is(tok::kw___constant) && Levels.size() == 1)
      return;
    if (T.isNot(tok::kw___constant))
      error(S, T.getLocation(),
            "'sampler_t' is always in 'constant' address space");
    Replace(tok::kw_const, "const");
  } else if (Type.startswith("image") &&
             S.getPreprocessor().getIdentifierInfo(Type)->isKeyword(
                 S.getLangOpts())) {
    if (T.isNot(tok::kw___global))
      error(S, T.getLocation(),
            "Type '%0' is always in the 'global' address space")
          << Type;
    Replace(tok::kw___private, "__private");
  }
}

void TokenChecker::measure(const Token &T) {
  if (T.is(tok::l_square))
    ++Levels.back().Dimensions;
  else if (T.isNot(tok::r_square))
    Levels.back().Dimensions = 0;
  switch (T.getKind()) {
  case tok::l_paren:
  case tok::l_square:
  case tok::l_brace:
    Levels.emplace_back();
    break;
  case tok::r_paren:
  case tok::r_square:
  case tok::r_brace:
    if (Levels.size() > 1)
      Levels.pop_back();
    if (T.is(tok::r_brace))
      Levels.back().Length = 0;
    break;
  case tok::comma:
  case tok::semi:
    Levels.back().Length = 0;
    break;
  default:
    break;
  }
  ++Levels.back().Length;
}

/// What is wrong with the size of the program up to \p T; null if nothing is.
const char *TokenChecker::findExcess(const Token &T) {
  // Operators of one rank that follow each other nest, too: `a + b + c` is as
  // deep as it has terms, and every second token is an operator.
  constexpr unsigned MostOperators = 50000;
  // Clang looks through all inner dimensions for every further one.
  constexpr unsigned MostDimensions = 1000;
  if (++NumTokens > MostTokens)
    return "the program is too large";
  measure(T);
  // The parser asks for tokens at the depth that it has reached.
  const bool HasStack = llvm::sys::isAbove(llvm::sys::PresentStack.EndOfParser);
  if (Levels.back().Length > 2 * MostOperators ||
      Levels.back().Dimensions > MostDimensions || !HasStack)
    return "the program nests too deeply";
  return nullptr;
}

void TokenChecker::check(Token &T) {
  checkLongLong(T);
  checkStorageClass(T);
  checkObjectSpace(T);
  if (const char *Excess = Ended ? nullptr : findExcess(T)) {
    S.Diags.Report(T.getLocation(), S.Diags.getDiagnosticIDs()->getCustomDiagID(
                                        DiagnosticIDs::Fatal, Excess));
    Ended = true;
  }
  if (!Ended)
    return;
  // The parser takes it for the end of the file and returns from every level.
  const SourceLocation Place = T.getLocation();
  T.startToken();
  T.setLocation(Place);
  T.setKind(tok::eof);
}

namespace {
/// Macros that double each other grow without end, and in a condition or an
/// argument of another macro the parser never sees their tokens.
class ExpansionCounter : public PPCallbacks {
  unsigned Count = 0;

public:
  void MacroExpands(const Token &, const MacroDefinition &, SourceRange,
                    const MacroArgs *) override {
    if (++Count > MostTokens)
      llvm::sys::Exceptions::refuseProgram("The program is too large");
  }
};
} // namespace

void clang::watchTokens(Sema &S, const SpaceCasts &Casts) {
  Preprocessor &PP = S.getPreprocessor();
  PP.addPPCallbacks(std::make_unique<ExpansionCounter>());
  PP.setTokenWatcher([Steps = SpaceCastSteps(PP, Casts),
                      Checker = TokenChecker(S),
                      Names = AttributeNames(PP)](const Token &T) mutable {
    auto &Changed = const_cast<Token &>(T);
    Names.replace(Changed);
    Checker.check(Changed);
    Steps.complete(Changed);
  });
}
