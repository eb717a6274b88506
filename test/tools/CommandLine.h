//===- CommandLine.h - Parse command-line options ---------------*- C++ -*-===//

#ifndef KCLC_TEST_TOOLS_COMMANDLINE_H
#define KCLC_TEST_TOOLS_COMMANDLINE_H

#include "llvm/Support/CommandLine.h"
#include "llvm/Support/raw_ostream.h"

/// Parses an option that accepts only the numbers \p Choices.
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

/// Parses the options, and exits after an error. LLVM parses all unknown
/// options that begin with h as -h, even "--hed=FILE", and would exit
/// successfully.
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
