//===- StrTokenizer.h - Walking an option string ----------------*- C++ -*-===//

#ifndef KCLC_DRIVER_OPTIONS_STRTOKENIZER_H
#define KCLC_DRIVER_OPTIONS_STRTOKENIZER_H

#include "llvm/ADT/StringRef.h"

namespace llvm {

/// Cuts a text at every run of delimiters; there are no empty tokens. The text
/// must outlive the tokenizer.
class STLStrTokenizer {
public:
  STLStrTokenizer(StringRef Text, StringRef Delimiters)
      : Rest(Text), Delimiters(Delimiters) {}

  /// Moves to the next token; false when none is left.
  bool NextToken() {
    Gap = Rest.take_front(Rest.find_first_not_of(Delimiters));
    Rest = Rest.drop_front(Gap.size());
    Token = Rest.take_front(Rest.find_first_of(Delimiters));
    Rest = Rest.drop_front(Token.size());
    if (Token.empty())
      Gap = StringRef();
    return !Token.empty();
  }

  StringRef token() const { return Token; }
  /// The delimiters in front of the token.
  StringRef gap() const { return Gap; }

private:
  StringRef Rest, Delimiters, Gap, Token;
};

} // namespace llvm

#endif // KCLC_DRIVER_OPTIONS_STRTOKENIZER_H
