//===- CompilationModel.h - Compile or link, here or in a child -----------===//
//
// The two models run a request in this process, or in a forked child that can't
// crash the application.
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

/// Owns the objects of a request, except for those in its IR context. Exists
/// while the instance is in use.
class CompilationModel {
public:
  virtual ~CompilationModel() = default;
  virtual HandlePtr compile() = 0;
  virtual HandlePtr link() = 0;
  /// The messages of the request so far.
  virtual llvm::StringRef getLog() = 0;

  /// \p Data must outlive the model.
  static std::unique_ptr<CompilationModel>
  get(const CompilationModelData &Data);
};

std::unique_ptr<CompilationModel>
CreateBasicCompilation(const CompilationModelData &Data);
std::unique_ptr<CompilationModel>
CreateForkCompilation(const CompilationModelData &Data);

/// Whether \p Word is one of the tokens of \p Options, which may be null.
/// Tokens are separated by blanks and "=".
bool find_option(const char *Options, llvm::StringRef Word);
/// Returns the token after the first \p Word, or an empty one.
llvm::StringRef find_option_value(const char *Options, llvm::StringRef Word);

} // namespace clang

#endif // KCLC_INTERFACE_COMPILATIONMODEL_H
