//===- KernelHeader.h - What every program sees before its first line -----===//
//
// Only macros stand in a header text. Types, constants and functions of the
// language are declared when a program first names them, see LanguageTypes.h
// and BuiltinDeclarations.h.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_FRONTEND_LANGUAGE_KERNELHEADER_H
#define KCLC_FRONTEND_LANGUAGE_KERNELHEADER_H

#include "llvm/ADT/StringRef.h"

namespace clang {

llvm::StringRef getKernelHeader();

} // namespace clang

#endif // KCLC_FRONTEND_LANGUAGE_KERNELHEADER_H
