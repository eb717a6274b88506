//===- KernelHeader.h - Predefined macros of OpenCL C -----------*- C++ -*-===//
//
// The kernel header only contains macros. Types, constants and functions of the
// language are declared when a program first uses their name: see
// LanguageTypes.h and BuiltinDeclarations.h.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_FRONTEND_LANGUAGE_KERNELHEADER_H
#define KCLC_FRONTEND_LANGUAGE_KERNELHEADER_H

#include "llvm/ADT/StringRef.h"

namespace clang {

llvm::StringRef getKernelHeader();

} // namespace clang

#endif // KCLC_FRONTEND_LANGUAGE_KERNELHEADER_H
