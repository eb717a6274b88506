//===- MangledTypes.h - Demangle names of built-in functions ----*- C++ -*-===//
//
// Front ends mangle the same overload differently: they differ in address
// spaces, in the names of OpenCL's opaque types, and in what the substitutions
// S_ and S0_ refer to.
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
