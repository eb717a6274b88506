//===- DebugInfo.h - The debug information of a program object ------------===//
//
// The runtime reserves memory for a debugger's state by kernel, which is all
// that a program record tells of this section; the debugger reads the rest from
// the bytes themselves.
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
  /// Points into \p Section. Another version than 5 or damage anywhere leaves
  /// no kernels.
  explicit ModuleDebugInfo(llvm::ArrayRef<uint8_t> Section);

  /// Bytes; 0 for a kernel without debug information.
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
