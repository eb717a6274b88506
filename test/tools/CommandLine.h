//===- CommandLine.h - Options of the tools ---------------------*- C++ -*-===//

#ifndef KCLC_TEST_TOOLS_COMMANDLINE_H
#define KCLC_TEST_TOOLS_COMMANDLINE_H

#include "llvm/Support/CommandLine.h"
#include "llvm/Support/raw_ostream.h"

/// For a number that is one of a few.
template <unsigned... Choices>
struct ChoiceParser : llvm::cl::parser<unsigned> {
  using parser::parser;
  bool parse(llvm::cl::Option &O, llvm::StringRef Name, llvm::StringRef Text,
             unsigned &Number) {
    if (parser::parse(O, Name, Text, Number))
      return true;
    if (((Number == Choices) || ...))
      return false;
    std::string All;
    ((All += " " + std::to_string(Choices)), ...);
    return O.error("'" + Text + "' is none of" + All);
  }
};
template <unsigned... Choices>
using ChoiceOption = llvm::cl::opt<unsigned, false, ChoiceParser<Choices...>>;
using LevelOption = ChoiceOption<0, 1, 2, 3>;

/// Ends the process where an option is wrong. LLVM takes every word that begins
/// with an h for -h, even "--hed=FILE", and would end with success.
inline void parseCommandLine(int Count, const char *const *Arguments,
                             llvm::StringRef Overview = "") {
  for (llvm::StringRef Text : llvm::makeArrayRef(Arguments, Count)) {
    const llvm::StringRef Name = Text.ltrim('-').split('=').first;
    if (Text.startswith("-") && Name.startswith("h") && Name != "h" &&
        Name != "help" && !Name.startswith("help-") &&
        !llvm::cl::getRegisteredOptions().count(Name)) {
      llvm::errs() << Arguments[0] << ": unknown option '" << Text
                   << "'; --help lists all\n";
      exit(1);
    }
  }
  llvm::cl::ParseCommandLineOptions(Count, Arguments, Overview);
}

#endif // KCLC_TEST_TOOLS_COMMANDLINE_H
