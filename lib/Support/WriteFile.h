//===- WriteFile.h - Write the files that developers request ----*- C++ -*-===//

#ifndef KCLC_SUPPORT_WRITEFILE_H
#define KCLC_SUPPORT_WRITEFILE_H

#include "llvm/ADT/StringRef.h"
#include <system_error>

namespace llvm {

/// Creates or replaces a file. Unlike raw_fd_ostream, it doesn't end the
/// request if the disk is full.
std::error_code writeFile(StringRef Name, StringRef Contents);

} // namespace llvm

#endif // KCLC_SUPPORT_WRITEFILE_H
