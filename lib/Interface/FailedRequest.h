//===- FailedRequest.h - Describe why a request has failed ------*- C++ -*-===//

#ifndef KCLC_INTERFACE_FAILEDREQUEST_H
#define KCLC_INTERFACE_FAILEDREQUEST_H

#include "Interface/CompilationModel.h"

namespace clang {

/// Writes the log of a request that ends by an internal error: its messages,
/// and a line for a bug report unless they explain the error. Has to be called
/// in the clean-up function of a recovery frame, since it reads objects on the
/// stack of the request. \p Model may be null.
void describeFailure(const CompilationModelData &Data, CompilationModel *Model,
                     llvm::SmallVectorImpl<char> &Log);

} // namespace clang

#endif // KCLC_INTERFACE_FAILEDREQUEST_H
