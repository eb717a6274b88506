//===- RegisteredOption.h - LLVM's options ----------------------*- C++ -*-===//
//
// Some of our passes stand where LLVM has its own, and obey the options that
// callers know of those.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_SUPPORT_REGISTEREDOPTION_H
#define KCLC_SUPPORT_REGISTEREDOPTION_H

#include "llvm/Support/CommandLine.h"

namespace llvm {
namespace KGPU {

/// The value of an option that some other file declares.
template <typename T> T getRegisteredOption(StringRef Name) {
  return *static_cast<cl::opt<T> *>(cl::getRegisteredOptions().lookup(Name));
}

} // namespace KGPU
} // namespace llvm

#endif // KCLC_SUPPORT_REGISTEREDOPTION_H
