//===- GeneratedLaunch.h - Generate arguments for a kernel ----------------===//

#ifndef KCLC_MODEL_GENERATEDLAUNCH_H
#define KCLC_MODEL_GENERATEDLAUNCH_H

#include "kclc/program.h"
#include "llvm/Support/JSON.h"

namespace model {

/// Generates an entry of index.json for kernel \p Number of the program. It has
/// 256 work-items, integer arguments have that value, too, and buffers are
/// large enough for the usual index computations with these.
llvm::json::Object generateLaunch(const _cl_compiler_program &Program,
                                  unsigned Number, llvm::StringRef File);

} // namespace model

#endif // KCLC_MODEL_GENERATEDLAUNCH_H
