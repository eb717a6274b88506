//===- TokenChecks.cpp - Check tokens before the parser gets them ---------===//

#include "FrontEnd/Checks.h"
#include "FrontEnd/Diagnostics/Messages.h"
#include "FrontEnd/NextToken.h"
#include "FrontEnd/OpenCLAnalysis.h"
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
  StringRef getQualifiedType(const Token &T) const;
  void checkObjectSpace(Token &T);
  void enterFunction();
  void updateLevels(const Token &T);
  const char *getLimitError(const Token &T);

  Sema &S;
  bool AfterLong = false;
  bool Ended = false;
  unsigned NumTokens = 0;
  struct Level {
    unsigned Length = 0;     ///< In tokens, since the last comma or semicolon.
    unsigned Dimensions = 0; ///< Consecutive pairs of square brackets.
  };
  /// One for each open bracket, after that of the file.
  SmallVector<Level, 32> Levels = {{}};
};

} // namespace

void TokenChecker::checkLongLong(const Token &T) {
  const bool IsLong = T.is(tok::kw_long);
  if (IsLong && AfterLong)
    error(S, T.getLocation(), "'long long' is unavailable in OpenCL");
  AfterLong = IsLong;
}

/// Reports `auto` and `register`: in C, `auto x = 0.5f` declares an integer.
void TokenChecker::checkStorageClass(const Token &T) {
  if (T.isOneOf(tok::kw_auto, tok::kw_register))
    S.Diag(T.getLocation(), diag::err_opencl_unknown_type_specifier)
        << S.getLangOpts().getOpenCLVersionString()
        << tok::getKeywordSpelling(T.getKind()) << /*storage class*/ 1;
}

/// Returns the type name after the address space \p T, or an empty text.
StringRef TokenChecker::getQualifiedType(const Token &T) const {
  SourceLocation Loc = T.getLocation();
  while (const auto Next = findNextToken(Loc, S.getPreprocessor())) {
    if (Next->isNot(tok::raw_identifier))
      break;
    const StringRef Word = Next->getRawIdentifier();
    if (!Word.ltrim('_').startswith("read_") &&
        !Word.ltrim('_').startswith("write_") && Word != "const")
      return Word;
    Loc = Next->getLocation();
  }
  return {};
}

/// Replaces the address space in the declaration of a sampler or image.
/// Samplers are always in constant memory and images in global memory, so that
/// programs may specify these, but Clang would apply them to the variable
/// itself. Reports other address spaces.
void TokenChecker::checkObjectSpace(Token &T) {
  if (!T.isOneOf(tok::kw___constant, tok::kw___global, tok::kw___local))
    return;
  const StringRef Type = getQualifiedType(T);
  const auto Replace = [&](tok::TokenKind Kind, const char *Word) {
    T.setKind(Kind);
    T.setIdentifierInfo(S.getPreprocessor().getIdentifierInfo(Word));
  };
  if (Type == "sampler_t") {
    // At file level, there may be a `const` in addition, which must not be
    // repeated.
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

/// Before the first token in the body of an overloadable function, makes the
/// built-in functions with its name its overloads: the body may call them.
void TokenChecker::enterFunction() {
  if (Levels.size() != 2 || Levels.back().Length != 1)
    return;
  FunctionDecl *F = S.getCurFunctionDecl();
  // A parameter with the same name hides all of them.
  if (F && llvm::none_of(F->parameters(), [&](const ParmVarDecl *P) {
        return P->getIdentifier() == F->getIdentifier();
      }))
    OpenCLAnalysis::of(S).mergeBuiltins(*F);
}

void TokenChecker::updateLevels(const Token &T) {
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

/// Returns an error if the program up to \p T exceeds a limit, else null.
const char *TokenChecker::getLimitError(const Token &T) {
  // The AST of `a + b + c` is as deep as there are operators, and up to half of
  // the tokens are operators.
  constexpr unsigned MaxOperators = 50000;
  // Takes quadratic time: Clang visits all inner dimensions for each outer one.
  constexpr unsigned MaxDimensions = 1000;
  if (++NumTokens > MaxTokens)
    return "the program is too large";
  updateLevels(T);
  // The parser calls this at its current recursion depth.
  const bool HasStack = llvm::sys::isAbove(llvm::sys::PresentStack.EndOfParser);
  if (Levels.back().Length > 2 * MaxOperators ||
      Levels.back().Dimensions > MaxDimensions || !HasStack)
    return "the program nests too deeply";
  return nullptr;
}

void TokenChecker::check(Token &T) {
  checkLongLong(T);
  checkStorageClass(T);
  checkObjectSpace(T);
  enterFunction();
  if (const char *LimitError = Ended ? nullptr : getLimitError(T)) {
    S.Diags.Report(T.getLocation(), S.Diags.getDiagnosticIDs()->getCustomDiagID(
                                        DiagnosticIDs::Fatal, LimitError));
    Ended = true;
  }
  if (!Ended)
    return;
  // At the end of the file, the parser returns from all levels.
  const SourceLocation Loc = T.getLocation();
  T.startToken();
  T.setLocation(Loc);
  T.setKind(tok::eof);
}

namespace {
/// Limits the number of macro expansions. Nested macros can grow exponentially,
/// and TokenChecker doesn't see tokens in preprocessor conditions or in
/// arguments of other macros.
class ExpansionCounter : public PPCallbacks {
  unsigned Count = 0;

public:
  void MacroExpands(const Token &, const MacroDefinition &, SourceRange,
                    const MacroArgs *) override {
    if (++Count > MaxTokens)
      llvm::sys::Exceptions::refuseProgram("The program is too large");
  }
};
} // namespace

void clang::watchTokens(Sema &S, const SpaceCasts &Casts) {
  Preprocessor &PP = S.getPreprocessor();
  PP.addPPCallbacks(std::make_unique<ExpansionCounter>());
  PP.setTokenWatcher([Inserter = SpaceCastInserter(PP, Casts),
                      Checker = TokenChecker(S),
                      Names = AttributeNames(PP)](const Token &T) mutable {
    auto &Changed = const_cast<Token &>(T);
    Names.replace(Changed);
    Checker.check(Changed);
    Inserter.insertBefore(Changed);
  });
}
