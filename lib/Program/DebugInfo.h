//===- DebugInfo.h - Read the debug information of an object ----*- C++ -*-===//
//
// Runtimes reserve memory for a debugger's state. Only its size for each kernel
// is read here: the debugger reads the section itself.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_PROGRAM_DEBUGINFO_H
#define KCLC_PROGRAM_DEBUGINFO_H

#include "llvm/ADT/ArrayRef.h"
#include "llvm/ADT/StringRef.h"
#include <vector>

namespace KGPUDebugInfo {

class ModuleDebugInfo {
public:
  /// Refers to \p Section. Contains no kernels unless the section has version 5
  /// and is free of errors.
  explicit ModuleDebugInfo(llvm::ArrayRef<uint8_t> Section);

  /// Returns a size in bytes, or 0 for a kernel without debug information.
  uint32_t getDebuggerStateSize(llvm::StringRef KernelName) const;

private:
  struct Kernel {
    llvm::StringRef Name;
    uint32_t DebuggerStateSize;
  };
  std::vector<Kernel> Kernels;
};

} // namespace KGPUDebugInfo

#endif // KCLC_PROGRAM_DEBUGINFO_H
