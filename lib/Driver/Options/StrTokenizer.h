//===- StrTokenizer.h - Split an option string into tokens ------*- C++ -*-===//

#ifndef KCLC_DRIVER_OPTIONS_STRTOKENIZER_H
#define KCLC_DRIVER_OPTIONS_STRTOKENIZER_H

#include "llvm/ADT/StringRef.h"

namespace llvm {

/// Splits a string at each sequence of delimiters, so that no token is empty.
/// The string has to outlive the tokenizer.
class STLStrTokenizer {
public:
  STLStrTokenizer(StringRef Text, StringRef Delimiters)
      : Rest(Text), Delimiters(Delimiters) {}

  /// Advances to the next token. Returns false if there is none.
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
  /// Returns the delimiters before the token.
  StringRef gap() const { return Gap; }

private:
  StringRef Rest, Delimiters, Gap, Token;
};

} // namespace llvm

#endif // KCLC_DRIVER_OPTIONS_STRTOKENIZER_H
