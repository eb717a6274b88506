//===- FailedRequest.h - Why a request has no result ------------*- C++ -*-===//

#ifndef KCLC_INTERFACE_FAILEDREQUEST_H
#define KCLC_INTERFACE_FAILEDREQUEST_H

#include "Interface/CompilationModel.h"

namespace clang {

/// Writes the log of a request that an internal error is ending: the messages
/// so far and, unless they tell what is wrong with the program, one line that
/// the user can report. Only for the clean-up of a recovery frame, while the
/// abandoned stack frames are still whole. \p Model may be null.
void describeFailure(const CompilationModelData &Data, CompilationModel *Model,
                     llvm::SmallVectorImpl<char> &Log);

} // namespace clang

#endif // KCLC_INTERFACE_FAILEDREQUEST_H
