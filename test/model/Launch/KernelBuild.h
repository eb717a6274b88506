//===- KernelBuild.h - Compile and link a test kernel ---------------------===//

#ifndef KCLC_MODEL_KERNELBUILD_H
#define KCLC_MODEL_KERNELBUILD_H

#include "KernelFolder.h"
#include "kclc/cl_compiler.h"
#include <memory>

namespace model {

struct HandleDeleter {
  void operator()(_cl_compiler_handle *H) const { cl_compiler_free_handle(H); }
};
using Handle = std::unique_ptr<_cl_compiler_handle, HandleDeleter>;

struct KernelBuild {
  cl_compiler_target Chip;
  uint32_t Attributes = CL_COMPILER_TARGET_32;
  /// Build options, in addition to those of the kernel's entry.
  std::string Options = "";
  /// Whether named options after -llvm also apply to compiling.
  bool Everywhere = false;
  /// Whether the program contains line numbers.
  bool HasLines = false;

  /// Compiles and links the file of \p K. Returns an error message, or an empty
  /// string.
  std::string run(llvm::StringRef Folder, const KernelCase &K,
                  Handle &Executable) const;
};

} // namespace model

#endif // KCLC_MODEL_KERNELBUILD_H
