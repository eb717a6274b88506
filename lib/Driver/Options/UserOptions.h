//===- UserOptions.h - The option string of a request -----------*- C++ -*-===//

#ifndef KCLC_DRIVER_OPTIONS_USEROPTIONS_H
#define KCLC_DRIVER_OPTIONS_USEROPTIONS_H

#include "Driver/Options/BuildOptions.h"
#include "llvm/ADT/StringRef.h"

namespace llvm {
class raw_ostream;
}

namespace clang {

/// Writes every option of \p Text into \p Options. False at the first one that
/// cannot be accepted, with the reason in \p BuildLog; the options before it
/// keep their effect. A link takes the options of the sources and ignores them.
bool ParseCLUserOptions(llvm::StringRef Text, bool IsLink,
                        BuildOptions &Options, llvm::raw_ostream &BuildLog);

} // namespace clang

#endif // KCLC_DRIVER_OPTIONS_USEROPTIONS_H
