//===- Recovery.h - Internal errors end a request, never the process ------===//
//
// The library lives in the process of its caller. A broken invariant, a fatal
// error in LLVM or a failed allocation therefore jumps back to the entry point
// that the thread is in, which then returns its empty result.
//
// Frames are kept per thread and nest; the innermost one receives the jump.
// Inside a frame the floating-point environment is the default one: constants
// are computed with the host's arithmetic, which must not follow the caller's
// rounding, and the caller's traps must not end the process. Nor does the
// caller's language count: some write 1.5 as 1,5.
//
// The jump runs no destructors. What a request makes belongs to one heap
// record that the frame's clean-up function releases *before* the jump, while
// the abandoned stack frames, which may hold value handles into the IR, are
// still whole.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_SUPPORT_RECOVERY_H
#define KCLC_SUPPORT_RECOVERY_H

#include "llvm/ADT/STLExtras.h"
#include <cfenv>
#include <csetjmp>
#include <locale.h>

namespace llvm {

/// Ends the running entry point with \p Condition as the reason. \p File and
/// \p Line are for a debugger; they reach no message.
[[noreturn]] void LLVMAssert(const char *Condition, const char *File,
                             unsigned Line);

/// Our assertion. It is never compiled out: tests and products check the same.
#define KCLC_ASSERT(Condition)                                                 \
  (LLVM_LIKELY(Condition)                                                      \
       ? (void)0                                                               \
       : ::llvm::LLVMAssert(#Condition, __FILE__, __LINE__))

/// A place that no valid input reaches, or a case that is not supported yet.
#define KCLC_UNREACHABLE(Reason) ::llvm::LLVMAssert(Reason, __FILE__, __LINE__)

namespace sys {

class JMPBUFWrapper;

namespace Exceptions {
/// The innermost jump buffer of this thread, or null outside every frame.
std::jmp_buf *get_currthrd_SETJMP_buf();
/// Why this thread last jumped: at most 256 characters; empty again once its
/// outermost frame has ended.
const char *get_currthrd_SETJMP_reason();
[[noreturn]] void invoke_LONGJMP(const char *Reason);

/// Ends a request that gets no more memory or stack. That may come in the
/// middle of any change to a container, so clean-up functions must not touch
/// what the request made with LLVM.
[[noreturn]] void outOfMemory(const char *Reason = "Out of memory");
/// Whether that has happened since the thread's outermost frame began.
bool ranOutOfMemory();

/// Ends a request whose program asks for too much. \p Reason is for the user.
/// Not in the middle of a change to a container: everything is freed.
[[noreturn]] void refuseProgram(const char *Reason);
/// Whether that has happened since the thread's outermost frame began.
bool hasRefusedProgram();
} // namespace Exceptions

/// One entry point's frame. Use runRecoverable() unless the entry point needs
/// to do something between the jump and its return.
class JMPBUFWrapper {
public:
  /// \p CleanUp frees what the request made; it runs at most once, and only
  /// when a jump leaves this frame. It must not rely on locks being free.
  explicit JMPBUFWrapper(function_ref<void()> CleanUp = nullptr);
  ~JMPBUFWrapper() { clearSETJMPBuf(); }
  JMPBUFWrapper(const JMPBUFWrapper &) = delete;
  JMPBUFWrapper &operator=(const JMPBUFWrapper &) = delete;

  bool success() const { return true; }
  /// Ends the frame early; the enclosing frame becomes current again.
  void clearSETJMPBuf();

private:
  friend void Exceptions::invoke_LONGJMP(const char *);
  friend std::jmp_buf *Exceptions::get_currthrd_SETJMP_buf();
  friend const char *Exceptions::get_currthrd_SETJMP_reason();
  friend void Exceptions::outOfMemory(const char *);
  friend bool Exceptions::ranOutOfMemory();
  friend void Exceptions::refuseProgram(const char *);
  friend bool Exceptions::hasRefusedProgram();

  std::jmp_buf Buffer;
  JMPBUFWrapper *const Previous;
  /// Knows of the thread's last jump. Not the thread itself: all threads of the
  /// process pay for the memory that each has for the library.
  JMPBUFWrapper &Outermost;
  function_ref<void()> CleanUp;
  std::fenv_t CallersEnvironment;
  const locale_t CallersLocale;
  bool Done = false;
  bool OutOfMemory = false;
  bool ProgramRefused = false;
  char Reason[257];
};

/// Runs \p Work under a frame of its own. Returns false when an internal error
/// ended it, after \p CleanUp. Results must leave \p Work through memory that
/// the caller owns and has initialised.
bool runRecoverable(function_ref<void()> Work,
                    function_ref<void()> CleanUp = nullptr);

/// Sends LLVM's fatal errors down the same way. Idempotent.
void installFatalErrorHandler();

} // namespace sys
} // namespace llvm

#endif // KCLC_SUPPORT_RECOVERY_H
