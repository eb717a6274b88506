//===- RegisteredOption.h - Read options of LLVM's passes -------*- C++ -*-===//
//
// Some of our passes replace passes of LLVM, and have the same options.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_SUPPORT_REGISTEREDOPTION_H
#define KCLC_SUPPORT_REGISTEREDOPTION_H

#include "llvm/Support/CommandLine.h"

namespace llvm {
namespace KGPU {

/// Returns the value of an option that another file declares.
template <typename T> T getRegisteredOption(StringRef Name) {
  return *static_cast<cl::opt<T> *>(cl::getRegisteredOptions().lookup(Name));
}

} // namespace KGPU
} // namespace llvm

#endif // KCLC_SUPPORT_REGISTEREDOPTION_H
