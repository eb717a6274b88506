//===- ChipOption.h - Command-line option for a chip ------------*- C++ -*-===//

#ifndef KCLC_TEST_TOOLS_CHIPOPTION_H
#define KCLC_TEST_TOOLS_CHIPOPTION_H

#include "Chip/TargetFeatures.h"
#include "llvm/Support/CommandLine.h"

/// Parses the name or number of a chip. Returns None if \p Text is neither.
inline llvm::Optional<unsigned> findChip(llvm::StringRef Text) {
  for (E_KGPU_ASICCHIPID Chip : getKnownChips())
    if (KGPUChipID::chipID2ChipIdString(Chip, false) == Text)
      return unsigned(Chip);
  unsigned Number;
  return Text.getAsInteger(0, Number) ? llvm::None : llvm::Optional(Number);
}

/// Parses chips for ChipOption.
struct ChipParser : llvm::cl::parser<unsigned> {
  using parser::parser;
  bool parse(llvm::cl::Option &O, llvm::StringRef, llvm::StringRef Text,
             unsigned &Chip) {
    const llvm::Optional<unsigned> Found = findChip(Text);
    if (!Found)
      return O.error("'" + Text +
                     "' is no chip; scripts/show --chips lists "
                     "all");
    Chip = *Found;
    return false;
  }
};
using ChipOption = llvm::cl::opt<unsigned, false, ChipParser>;

#endif // KCLC_TEST_TOOLS_CHIPOPTION_H
