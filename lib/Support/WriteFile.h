//===- WriteFile.h - Files that developers ask for --------------*- C++ -*-===//

#ifndef KCLC_SUPPORT_WRITEFILE_H
#define KCLC_SUPPORT_WRITEFILE_H

#include "llvm/ADT/StringRef.h"
#include <system_error>

namespace llvm {

/// Creates or replaces a file. A plain file stream would end the request when
/// the disk is full.
std::error_code writeFile(StringRef Name, StringRef Contents);

} // namespace llvm

#endif // KCLC_SUPPORT_WRITEFILE_H
