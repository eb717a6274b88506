//===- CompilerContext.h - Binding an instance to a thread ------*- C++ -*-===//
//
// An instance holds the state of one request, so one thread at a time may be
// inside it. Entering gives the instance a fresh IR context, leaving frees all
// that the request made, except a module that the next one may link.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_INTERFACE_COMPILERCONTEXT_H
#define KCLC_INTERFACE_COMPILERCONTEXT_H

#include "Interface/Handle.h"

namespace clang {
class clanglib;

/// Null when the calling thread is now inside \p Instance, else the reason why
/// it is not. An internal error when the thread is inside another instance.
const char *EnterContext(clanglib *Instance);
/// Null when the calling thread was inside \p Instance and has left it.
const char *LeaveContext(clanglib *Instance);

/// Whether the calling thread is inside \p Instance, which may be null.
bool hasEntered(const clanglib *Instance);

/// What a request returns that cannot enter or leave its instance.
HandlePtr GenerateContextErrorHandle(const char *Message);

} // namespace clang

#endif // KCLC_INTERFACE_COMPILERCONTEXT_H
