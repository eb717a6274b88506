//===- MadeUpLaunch.h - Arguments for a kernel that has come without ------===//

#ifndef KCLC_MODEL_MADEUPLAUNCH_H
#define KCLC_MODEL_MADEUPLAUNCH_H

#include "kclc/program.h"
#include "llvm/Support/JSON.h"

namespace model {

/// An entry of an index.json that starts the program's kernel \p Number: some
/// hundred work-items, sizes that equal their number, and buffers large enough
/// for the usual ways to compute an index from those.
llvm::json::Object makeUpLaunch(const _cl_compiler_program &Program,
                                unsigned Number, llvm::StringRef File);

} // namespace model

#endif // KCLC_MODEL_MADEUPLAUNCH_H
