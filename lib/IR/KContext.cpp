//===- KContext.cpp - The LLVMContext of a request ------------------------===//

#include "IR/KContext.h"
#include "Chip/TargetFeatures.h"
#include "Chip/TargetTriple.h"
#include "IR/AtomicScope.h"
#include "Support/Recovery.h"
#include "llvm/IR/DiagnosticInfo.h"
#include "llvm/IR/DiagnosticPrinter.h"
#include "llvm/IR/OptBisect.h"
#include "llvm/Support/SourceMgr.h"
#include "llvm/Support/raw_ostream.h"

using namespace llvm;

static thread_local KContext *CurrentContext = nullptr;

KContext *llvm::getGlobalContextIfAvailable() { return CurrentContext; }

void llvm::setOurGlobalContext(KContext *Context) { CurrentContext = Context; }

void ManagedPointers::setManagedPointer(ManagedPointerIds::ManagedPointerId Id,
                                        void *Object, Deleter Delete) {
  if (Slots[Id].Object)
    Slots[Id].Delete(Slots[Id].Object);
  Slots[Id] = {Object, Delete};
}

ManagedPointers::~ManagedPointers() {
  for (auto &Slot : Slots)
    if (Slot.Object)
      Slot.Delete(Slot.Object);
}

class KContext::Handler : public DiagnosticHandler {
public:
  explicit Handler(KContext &Context) : Context(Context) {}

  bool handleDiagnostics(const DiagnosticInfo &Info) override {
    raw_ostream &Stream = *Context.Diagnostics;
    Context.NumErrors += Info.getSeverity() == DS_Error;
    if (const auto *InSource = dyn_cast<DiagnosticInfoSrcMgr>(&Info)) {
      InSource->getSMDiag().print(/*ProgName=*/nullptr, Stream,
                                  /*ShowColors=*/false);
      return true;
    }
    Stream << LLVMContext::getDiagnosticMessagePrefix(Info.getSeverity())
           << ": ";
    DiagnosticPrinterRawOStream Printer(Stream);
    Info.print(Printer);
    Stream << '\n';
    return true;
  }

private:
  KContext &Context;
};

KContext::KContext() : Diagnostics(&errs()) {
  // LLVM's default gate would count some passes for -opt-bisect-limit, which
  // pipelines do for all (Support/OptionalPasses.h).
  [[clang::no_destroy]] static OptPassGate RunAll;
  setOptPassGate(RunAll);
  setDiagnosticHandler(std::make_unique<Handler>(*this),
                       /*RespectFilters=*/true);
  KGPU::registerMemoryScopes(*this);
}

void KContext::setTargetData(StringRef TripleText, bool UseHostMath) {
  TargetTriple = Triple(TripleText);
  if (!UseHostMath)
    TargetSpecificMath = isGPUTriple(TargetTriple);
  Flags.KeepHalfDenormals = getTargetFeatureFlag(KF_FLUSH_DENORM_LOWERING);
}
