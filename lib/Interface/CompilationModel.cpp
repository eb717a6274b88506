//===- CompilationModel.cpp - How a request is carried out ----------------===//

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

/// A request that runs out of address space leaves what it has made behind: its
/// state is not known. Where there is a limit that a program can reach, a child
/// takes it along when it ends.
static bool canRunOutOfAddresses() {
  constexpr size_t MoreThanProgramsNeed = size_t(4) << 30;
  return sys::getAddressLimit() < MoreThanProgramsNeed;
}

std::unique_ptr<CompilationModel>
CompilationModel::get(const CompilationModelData &Data) {
  return find_option(Data.Options, "-kstr-fork-compilation") ||
                 canRunOutOfAddresses()
             ? CreateForkCompilation(Data)
             : CreateBasicCompilation(Data);
}
