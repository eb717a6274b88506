//===- CompilationModel.cpp - Choose between this process and a child -----===//

#include "Interface/CompilationModel.h"
#include "Driver/Options/StrTokenizer.h"
#include "Support/AddressLimit.h"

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

/// Without memory, a request ends in an unknown state, and can't free its
/// objects. So if programs may reach the limit, requests run in a child, which
/// frees them with its end.
static bool mayReachAddressLimit() {
  constexpr size_t MaxProgramSize = size_t(4) << 30;
  return sys::getAddressLimit() < MaxProgramSize;
}

std::unique_ptr<CompilationModel>
CompilationModel::get(const CompilationModelData &Data) {
  return find_option(Data.Options, "-kstr-fork-compilation") ||
                 mayReachAddressLimit()
             ? CreateForkCompilation(Data)
             : CreateBasicCompilation(Data);
}
