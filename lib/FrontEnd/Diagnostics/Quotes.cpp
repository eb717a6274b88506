//===- Quotes.cpp - Diagnostics that quote the source ---------------------===//

#include "FrontEnd/Diagnostics/Wording.h"
#include "clang/Basic/SourceManager.h"
#include "clang/Lex/Lexer.h"
#include "clang/Parse/ParseDiagnostic.h"
#include "clang/Sema/SemaDiagnostic.h"
#include "llvm/ADT/StringExtras.h"

using namespace clang;
using llvm::Twine;

/// Returns the text of the file before and after the location of \p Info.
static std::pair<StringRef, StringRef> getText(const Diagnostic &Info) {
  const SourceManager &Sources = Info.getSourceManager();
  const auto [File, Offset] =
      Sources.getDecomposedSpellingLoc(Info.getLocation());
  const StringRef Text = Sources.getBufferData(File);
  return {Text.take_front(Offset), Text.drop_front(Offset)};
}

/// Calls \p Visit with the tokens of \p Text until it returns false.
template <typename Function>
static void visitTokens(StringRef Text, Function Visit) {
  // The lexer needs a terminating NUL.
  const std::string Copy = Text.str();
  Lexer RawLexer(SourceLocation(), LangOptions(), Copy.data(), Copy.data(),
                 Copy.data() + Copy.size());
  Token T;
  while (!RawLexer.LexFromRawLexer(T) && Visit(T))
    ;
}

static std::string getHintError(StringRef Type) {
  return ("invalid type '" + Type + "' as argument of vec_type_hint attribute")
      .str();
}

/// Errors of vec_type_hint. Clang doesn't quote a type that it rejects, nor the
/// attribute if the type is unknown.
static std::string quoteTypeHint(const Diagnostic &Info) {
  const auto [Before, After] = getText(Info);
  if (Info.getID() == diag::err_attribute_invalid_argument)
    return getArgumentText(Info, 1) == "vec_type_hint"
               ? getHintError(After.split('(').second.split(')').first.trim())
               : "";
  StringRef Attribute = Before.rtrim();
  return Attribute.consume_back("(") &&
                 Attribute.rtrim(" _").endswith("vec_type_hint")
             ? getHintError(getArgumentText(Info, 0))
             : "";
}

/// Returns the same name for all forms of a loop hint.
static std::string getHintName(StringRef Hint) {
  if (Hint.consume_front("#pragma unroll"))
    return Hint.empty() ? "unroll(enable)" : ("unroll_count" + Hint).str();
  return Hint == "#pragma nounroll" ? "unroll(disable)" : Hint.str();
}

static std::string quoteLoopHints(const Diagnostic &Info) {
  return (Twine(Info.getArgSInt(0) ? "duplicate" : "incompatible") +
          " directives '" + getHintName(Info.getArgStdStr(1)) + "' and '" +
          getHintName(Info.getArgStdStr(2)) + "'")
      .str();
}

/// The functions of pipes have two or four arguments.
static std::string quotePipeCall(const Diagnostic &Info) {
  unsigned Depth = 0, Count = 0;
  visitTokens(getText(Info).second, [&](const Token &T) {
    const bool Opens = T.isOneOf(tok::l_paren, tok::l_square, tok::l_brace);
    const bool Closes = T.isOneOf(tok::r_paren, tok::r_square, tok::r_brace);
    if (Depth == 1 && (T.is(tok::comma) || (Count == 0 && !Closes)))
      ++Count;
    Depth += Opens - Closes;
    return Depth || !Closes;
  });
  return (Twine("too ") + (Count < 4 ? "few" : "many") +
          " arguments to function call, expected " + (Count < 2 ? "2" : "4") +
          ", have " + Twine(Count))
      .str();
}

/// Empty for functions that aren't kernels, which keep Clang's text.
static std::string quoteKernelParameter(const Diagnostic &Info) {
  bool IsKernel = false;
  const StringRef Before = getText(Info).first;
  visitTokens(Before.substr(Before.find_last_of(";}") + 1),
              [&](const Token &T) {
                IsKernel = T.is(tok::raw_identifier) &&
                           (T.getRawIdentifier() == "kernel" ||
                            T.getRawIdentifier() == "__kernel");
                return !IsKernel;
              });
  return IsKernel ? "Arguments to an OpenCL kernel function shall be in the "
                    "__private address space"
                  : "";
}

/// Quotes the source, since AttributeNames renames some attributes.
static std::string quoteAttribute(const Diagnostic &Info) {
  return ("attribute '" + getText(Info).second.take_while([](char C) {
           return llvm::isAlnum(C) || C == '_';
         }) +
          "' cannot be specified on a statement")
      .str();
}

/// Quotes the type in the declaration around an access qualifier.
static std::string quoteQualifiedType(const Diagnostic &Info) {
  const auto [Before, After] = getText(Info);
  const StringRef Start = Before.substr(Before.find_last_of("(),;{}") + 1);
  SmallVector<std::string, 4> Words;
  bool HasName = true;
  visitTokens((Start + After).str(), [&](const Token &T) {
    HasName = T.isNot(tok::star); // The name of a pointer follows its star.
    if (T.isNot(tok::raw_identifier))
      return false;
    if (!isAccessQualifier(T.getRawIdentifier()))
      Words.push_back(T.getRawIdentifier().str());
    return true;
  });
  if (HasName && Words.size() > 1)
    Words.pop_back();
  return "'opencl_access' attribute ignored for field of type '" +
         llvm::join(Words, " ") + "'";
}

std::string clang::quoteProgram(const Diagnostic &Info) {
  if (!Info.hasSourceManager() || Info.getLocation().isInvalid())
    return {};
  switch (Info.getID()) {
  case diag::err_attribute_invalid_argument:
  case diag::err_unknown_typename:
    return quoteTypeHint(Info);
  case diag::err_pragma_loop_compatibility:
    return quoteLoopHints(Info);
  case diag::err_opencl_builtin_pipe_arg_num:
    return quotePipeCall(Info);
  case diag::err_opencl_invalid_access_qualifier:
    return quoteQualifiedType(Info);
  case diag::err_arg_with_address_space:
    return quoteKernelParameter(Info);
  case diag::err_decl_attribute_invalid_on_stmt:
    return quoteAttribute(Info);
  default:
    return {};
  }
}
