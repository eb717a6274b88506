//===- Recovery.h - End a request by a jump, not the process ----*- C++ -*-===//
//
// The library is a guest in the process of its caller. A failed assertion, a
// fatal error in LLVM, a crash or a failed allocation jumps to the recovery
// frame of the entry point, which then returns a result that says why.
//
// Each thread has a stack of frames, and the jump goes to the innermost one.
// Inside a frame, the floating-point environment is the default one: constants
// are folded with the arithmetic of the host, for which the caller may have set
// another rounding mode, or traps that would end the process. The locale is "C"
// in a frame, since others write 1.5 as 1,5.
//
// The jump runs no destructors. So a request keeps its objects in a record
// (RequestObjects.h) which the clean-up function of the frame can free *before*
// the jump: value handles to the IR in the skipped stack frames still exist
// then.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_SUPPORT_RECOVERY_H
#define KCLC_SUPPORT_RECOVERY_H

#include "llvm/ADT/STLExtras.h"
#include <csetjmp>

namespace llvm {

/// Ends the request with \p Condition as the reason. \p File and \p Line are
/// for debuggers and in no message.
[[noreturn]] void LLVMAssert(const char *Condition, const char *File,
                             unsigned Line);

/// An assertion that is also checked in releases.
#define KCLC_ASSERT(Condition)                                                 \
  (LLVM_LIKELY(Condition)                                                      \
       ? (void)0                                                               \
       : ::llvm::LLVMAssert(#Condition, __FILE__, __LINE__))

/// For code that no valid input reaches.
#define KCLC_UNREACHABLE(Reason) ::llvm::LLVMAssert(Reason, __FILE__, __LINE__)

namespace sys {

namespace Exceptions {
/// Returns the innermost jump buffer of this thread, or null without a frame.
std::jmp_buf *get_currthrd_SETJMP_buf();
/// Returns the reason of the last jump of this thread, cut to 256 characters.
/// It is empty again after the outermost frame has ended.
const char *get_currthrd_SETJMP_reason();
[[noreturn]] void invoke_LONGJMP(const char *Reason);

/// Ends a request without memory or stack, or after a crash. Containers may be
/// in the middle of a change, so that clean-up functions must not use or free
/// the objects of the request.
[[noreturn]] void outOfMemory(const char *Reason = "Out of memory");
/// Whether that has happened since the outermost frame of this thread began.
bool ranOutOfMemory();

/// Ends a request whose program is too large. \p Reason is for the user. Must
/// not be called while a container changes: all objects are freed.
[[noreturn]] void refuseProgram(const char *Reason);
/// Whether that has happened since the outermost frame of this thread began.
bool hasRefusedProgram();
} // namespace Exceptions

/// Runs \p Work in a recovery frame. Returns false if an internal error has
/// ended it. Its results must be in memory that the caller owns and has
/// initialised. \p CleanUp frees the objects of the request. It runs at most
/// once, before the jump, and must not rely on open locks.
bool runRecoverable(function_ref<void()> Work,
                    function_ref<void()> CleanUp = nullptr);

/// Makes LLVM's fatal errors jump, too. Idempotent.
void installFatalErrorHandler();

} // namespace sys
} // namespace llvm

#endif // KCLC_SUPPORT_RECOVERY_H
