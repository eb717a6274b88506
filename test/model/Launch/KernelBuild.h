//===- KernelBuild.h - Builds a test kernel as its index says -------------===//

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
  /// For every kernel, beside its own.
  std::string Options = "";
  /// Whether what follows -llvm holds for compiling, too.
  bool Everywhere = false;
  /// Whether the program tells from which line each instruction comes.
  bool HasLines = false;

  /// Compiles and links the file of \p K. Returns why that failed, or nothing.
  std::string run(llvm::StringRef Folder, const KernelCase &K,
                  Handle &Executable) const;
};

} // namespace model

#endif // KCLC_MODEL_KERNELBUILD_H
