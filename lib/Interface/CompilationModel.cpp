//===- CompilationModel.cpp - How a request is carried out ----------------===//

#include "Interface/CompilationModel.h"
#include "Driver/Options/StrTokenizer.h"

using namespace clang;
using namespace llvm;

static constexpr const char *Separators = " =\t\r";

bool clang::find_option(const char *Options, StringRef Word) {
  STLStrTokenizer Tokens(Options, Separators);
  while (Tokens.NextToken())
    if (Tokens.token() == Word)
      return true;
  return false;
}

StringRef clang::find_option_value(const char *Options, StringRef Word) {
  STLStrTokenizer Tokens(Options, Separators);
  while (Tokens.NextToken())
    if (Tokens.token() == Word)
      return Tokens.NextToken() ? Tokens.token() : StringRef();
  return StringRef();
}

std::unique_ptr<CompilationModel>
CompilationModel::get(const CompilationModelData &Data) {
  return find_option(Data.Options, "-kstr-fork-compilation")
             ? CreateForkCompilation(Data)
             : CreateBasicCompilation(Data);
}
