//===- MangledTypes.h - What a function's name says of its types ----------===//
//
// Front ends spell one and the same overload in several ways: they differ in
// address spaces, in the names of OpenCL's objects, and in what S_ refers to.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_BUILTINS_FOREIGN_MANGLEDTYPES_H
#define KCLC_BUILTINS_FOREIGN_MANGLEDTYPES_H

#include "FrontEnd/Language/BuiltinTable.h"
#include "llvm/ADT/SmallVector.h"

namespace llvm {
namespace KGPU {

struct MangledName {
  StringRef Base; ///< The whole name if it is not mangled.
  SmallVector<clang::BuiltinTypeCode, 4> Parameters;
  /// Whether every parameter has a type that OpenCL C knows.
  bool IsKnown = false;

  explicit MangledName(StringRef Name);
};

} // namespace KGPU
} // namespace llvm

#endif // KCLC_BUILTINS_FOREIGN_MANGLEDTYPES_H
