//===- KContext.h - The IR context of a request -----------------*- C++ -*-===//
//
// Every module of the compiler lives in a context of this class, so code that
// holds a module, a function or a type reaches the request's shared state with
// KContext::of(). Never make a plain LLVMContext: it has none of that state,
// and its first error message ends the process.
//
// A context serves one thread at a time; code without a context at hand asks
// for the one that is current on its thread.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_IR_KCONTEXT_H
#define KCLC_IR_KCONTEXT_H

#include "llvm/ADT/FloatingPointMode.h"
#include "llvm/ADT/Triple.h"
#include "llvm/IR/LLVMContext.h"

namespace llvm {
class raw_ostream;

/// Objects that live and die with the context.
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
  /// Rounding when a constant goes from single to half precision.
  RoundingMode F2HRounding = RoundingMode::NearestTiesToEven;
};

/// The owned objects are a base of the context so that they outlive its modules
/// and constants, which may still use them while they are destroyed.
class ManagedPointers {
public:
  using Deleter = void (*)(void *);

  /// Deletes what the slot held before.
  void setManagedPointer(ManagedPointerIds::ManagedPointerId Id, void *Object,
                         Deleter Delete);

  /// The object of a slot that only ever holds a \p T; made on first use.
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
  /// LLVM's messages go to the standard error stream until
  /// setDiagnosticStream() is called.
  KContext();
  KContext(const KContext &) = delete;
  KContext &operator=(const KContext &) = delete;

  static KContext &of(LLVMContext &Context) {
    return static_cast<KContext &>(Context);
  }

  /// \p Stream must outlive the context or be replaced before it ends. Errors
  /// are written there and counted; they never end the process.
  void setDiagnosticStream(raw_ostream &Stream) { Diagnostics = &Stream; }
  unsigned getNumErrors() const { return NumErrors; }

  /// Sets what the request compiles for. With \p UseHostMath constants are not
  /// switched to the GPU's arithmetic; what was chosen before stays.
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

/// The calling thread's current context, which the thread does not own.
KContext *getGlobalContextIfAvailable();
/// Null leaves the thread without a context.
void setOurGlobalContext(KContext *Context);

} // namespace llvm

#endif // KCLC_IR_KCONTEXT_H
