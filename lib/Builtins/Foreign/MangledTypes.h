//===- MangledTypes.h - Demangle names of built-in functions ----*- C++ -*-===//
//
// Front ends mangle the same overload differently, for instance with other
// address spaces. So functions are found by their name and parameter types.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_BUILTINS_FOREIGN_MANGLEDTYPES_H
#define KCLC_BUILTINS_FOREIGN_MANGLEDTYPES_H

#include "FrontEnd/Language/BuiltinTable.h"
#include "llvm/ADT/SmallVector.h"

namespace llvm {
namespace KGPU {

struct MangledName {
  StringRef Base; ///< The full name if it isn't mangled.
  SmallVector<clang::BuiltinTypeCode, 4> Parameters;
  /// Whether all parameters have types of OpenCL C.
  bool IsKnown = false;

  explicit MangledName(StringRef Name);
};

} // namespace KGPU
} // namespace llvm

#endif // KCLC_BUILTINS_FOREIGN_MANGLEDTYPES_H
