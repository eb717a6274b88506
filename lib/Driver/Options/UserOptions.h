//===- UserOptions.h - Parse the option string of a request -----*- C++ -*-===//

#ifndef KCLC_DRIVER_OPTIONS_USEROPTIONS_H
#define KCLC_DRIVER_OPTIONS_USEROPTIONS_H

#include "Driver/Options/BuildOptions.h"
#include "llvm/ADT/StringRef.h"

namespace llvm {
class raw_ostream;
}

namespace clang {

/// Sets the options in \p Text in \p Options. Returns false at the first
/// invalid option and writes the reason to \p BuildLog; the options before it
/// remain set. A link accepts the options for sources, but ignores them.
bool ParseCLUserOptions(llvm::StringRef Text, bool IsLink,
                        BuildOptions &Options, llvm::raw_ostream &BuildLog);

} // namespace clang

#endif // KCLC_DRIVER_OPTIONS_USEROPTIONS_H
