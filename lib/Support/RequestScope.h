//===- RequestScope.h - What a request takes from the process ---*- C++ -*-===//
//
// Its heap, and the signals of its faults. Both are back when the request ends,
// and also when a signal handler of the application ends its thread.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_SUPPORT_REQUESTSCOPE_H
#define KCLC_SUPPORT_REQUESTSCOPE_H

#include "Support/RequestStack.h"

namespace llvm {
namespace sys {

/// Runs \p Work on \p Stack, which is the calling thread's, with a heap of its
/// own. Faults end it, never the process. False if it has outgrown the stack.
bool runInRequestScope(const RequestStack &Stack, function_ref<void()> Work);

/// What this itself takes of the stack.
extern const size_t RequestScopeSize;

} // namespace sys
} // namespace llvm

#endif // KCLC_SUPPORT_REQUESTSCOPE_H
