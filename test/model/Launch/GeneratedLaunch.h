//===- GeneratedLaunch.h - Generate arguments for a kernel ----------------===//

#ifndef KCLC_MODEL_GENERATEDLAUNCH_H
#define KCLC_MODEL_GENERATEDLAUNCH_H

#include "kclc/program.h"
#include "llvm/ADT/STLExtras.h"
#include "llvm/Support/JSON.h"

namespace model {

/// Runs an entry of index.json. Returns the share of the work-items that write
/// to memory, or None if there is a fault or the kernel runs too long.
using LaunchTrial =
    llvm::function_ref<llvm::Optional<double>(const llvm::json::Object &)>;

/// Generates an entry of index.json for kernel \p Number of the program. It has
/// 256 work-items, and integer arguments have that value, too, unless \p Run
/// shows that the kernel needs others.
llvm::json::Object generateLaunch(const _cl_compiler_program &Program,
                                  unsigned Number, llvm::StringRef File,
                                  LaunchTrial Run);

} // namespace model

#endif // KCLC_MODEL_GENERATEDLAUNCH_H
