//===- CompilationModel.h - How a request is carried out --------*- C++ -*-===//
//
// In this process, or in a forked child that cannot take the caller down.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_INTERFACE_COMPILATIONMODEL_H
#define KCLC_INTERFACE_COMPILATIONMODEL_H

#include "Interface/Handle.h"

namespace clang {
class clanglib;

/// The arguments of a compile or link request.
struct CompilationModelData {
  clanglib *Instance;
  cl_compiler_target Target;
  uint32_t TargetAttributes;
  const char *Options; ///< may be null
  // Compile requests.
  uint32_t NumHeaders = 0;
  const char **Headers = nullptr;
  const char **HeaderIncludeNames = nullptr;
  const char *Source = nullptr;
  unsigned long SourceLength = 0;
  cl_compiler_source_lang SourceLang = CL_COMPILER_SOURCE_TEXT;
  // Link requests.
  uint32_t NumInputs = 0;
  _cl_compiler_handle *const *Inputs = nullptr;
};

/// Lives from entering the instance until leaving it and owns all that the
/// request makes besides the IR.
class CompilationModel {
public:
  virtual ~CompilationModel() = default;
  virtual HandlePtr compile() = 0;
  virtual HandlePtr link() = 0;
  /// What the user has been told so far.
  virtual llvm::StringRef getLog() = 0;

  /// \p Data must outlive the model.
  static std::unique_ptr<CompilationModel>
  get(const CompilationModelData &Data);
};

std::unique_ptr<CompilationModel>
CreateBasicCompilation(const CompilationModelData &Data);
std::unique_ptr<CompilationModel>
CreateForkCompilation(const CompilationModelData &Data);

/// Whether \p Options, which may be null, has the token \p Word. Tokens end at
/// blanks and at "=".
bool find_option(const char *Options, llvm::StringRef Word);
/// The token behind the first \p Word; empty when there is none.
llvm::StringRef find_option_value(const char *Options, llvm::StringRef Word);

} // namespace clang

#endif // KCLC_INTERFACE_COMPILATIONMODEL_H
