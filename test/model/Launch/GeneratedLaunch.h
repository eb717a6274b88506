//===- GeneratedLaunch.h - Generate arguments for a kernel ----------------===//

#ifndef KCLC_MODEL_GENERATEDLAUNCH_H
#define KCLC_MODEL_GENERATEDLAUNCH_H

#include "kclc/program.h"
#include "llvm/ADT/STLExtras.h"
#include "llvm/Support/JSON.h"

namespace model {

/// Generates an entry of index.json for kernel \p Number of the program. It has
/// 256 work-items, and integer arguments have that value, too. If \p CanRun
/// returns false for the entry, because the kernel accesses elements outside of
/// its buffers or runs too long, they are smaller.
llvm::json::Object
generateLaunch(const _cl_compiler_program &Program, unsigned Number,
               llvm::StringRef File,
               llvm::function_ref<bool(const llvm::json::Object &)> CanRun);

} // namespace model

#endif // KCLC_MODEL_GENERATEDLAUNCH_H
