//===- KContext.h - The LLVMContext of a request ----------------*- C++ -*-===//
//
// All modules of the compiler use a context of this class, so that code with a
// module, function or type can access the state of its request with
// KContext::of(). Never create a plain LLVMContext: it doesn't have that state,
// and its default diagnostic handler exits on errors.
//
// A context must only be used by one thread at a time. Code without access to
// it can query the current context of the thread.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_IR_KCONTEXT_H
#define KCLC_IR_KCONTEXT_H

#include "llvm/ADT/FloatingPointMode.h"
#include "llvm/ADT/Triple.h"
#include "llvm/IR/LLVMContext.h"

namespace llvm {
class raw_ostream;

/// Slots for objects that the context owns.
namespace ManagedPointerIds {
enum ManagedPointerId : unsigned {
  AttributeWordsId,
  IntrinsicIdsId,
  AtomicScopesId,
  KernelPlacesId,
  NumManagedPointers
};
} // namespace ManagedPointerIds

/// How a request folds floating-point constants.
struct CompileFlags {
  bool KeepFloatDenormals = false;
  bool KeepHalfDenormals = false;
  /// Rounding mode of conversions from single to half precision.
  RoundingMode F2HRounding = RoundingMode::NearestTiesToEven;
};

/// Owns these objects. A base of the context, so that they are destroyed after
/// its modules and constants, whose destructors may use them.
class ManagedPointers {
public:
  using Deleter = void (*)(void *);

  /// Deletes the previous object of the slot.
  void setManagedPointer(ManagedPointerIds::ManagedPointerId Id, void *Object,
                         Deleter Delete);

  /// Returns the object of a slot that always contains a \p T. Creates it on
  /// first use.
  template <typename T> T &getManaged(ManagedPointerIds::ManagedPointerId Id) {
    if (LLVM_UNLIKELY(!Slots[Id].Object))
      setManagedPointer(Id, new T, [](void *P) { delete static_cast<T *>(P); });
    return *static_cast<T *>(Slots[Id].Object);
  }

protected:
  ManagedPointers() = default;
  ~ManagedPointers();

private:
  struct {
    void *Object = nullptr;
    Deleter Delete = nullptr;
  } Slots[ManagedPointerIds::NumManagedPointers];
};

class KContext : public ManagedPointers, public LLVMContext {
public:
  /// Diagnostics go to stderr until setDiagnosticStream() is called.
  KContext();
  KContext(const KContext &) = delete;
  KContext &operator=(const KContext &) = delete;

  static KContext &of(LLVMContext &Context) {
    return static_cast<KContext &>(Context);
  }

  /// \p Stream has to outlive the context, or be replaced before it is
  /// destroyed. Errors are printed there and counted, but don't exit.
  void setDiagnosticStream(raw_ostream &Stream) { Diagnostics = &Stream; }
  unsigned getNumErrors() const { return NumErrors; }

  /// Sets the target triple. Also makes constants fold with the arithmetic of
  /// the target, unless \p UseHostMath is set, which doesn't change that
  /// setting.
  void setTargetData(StringRef TripleText, bool UseHostMath);
  const Triple &getTargetTriple() const { return TargetTriple; }
  /// Whether constants are folded with the GPU's arithmetic.
  bool hasTargetSpecificMath() const { return TargetSpecificMath; }

  const CompileFlags &getCompileFlags() const { return Flags; }
  void setCompileFlags(const CompileFlags &F) { Flags = F; }

private:
  class Handler;
  raw_ostream *Diagnostics;
  unsigned NumErrors = 0;
  Triple TargetTriple;
  bool TargetSpecificMath = false;
  CompileFlags Flags;
};

/// The current context of the calling thread, which doesn't own it.
KContext *getGlobalContextIfAvailable();
/// Sets it. \p Context may be null.
void setOurGlobalContext(KContext *Context);

} // namespace llvm

#endif // KCLC_IR_KCONTEXT_H
