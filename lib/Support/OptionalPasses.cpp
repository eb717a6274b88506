//===- OptionalPasses.cpp - Leave out passes by name or number ------------===//

#include "Support/OptionalPasses.h"
#include "llvm/ADT/STLExtras.h"
#include "llvm/IR/OptBisect.h"
#include "llvm/PassInfo.h"
#include "llvm/PassRegistry.h"
#include "llvm/Support/CommandLine.h"
#include "llvm/Support/raw_ostream.h"
#include <atomic>

using namespace llvm;

/// Passes that can't be left out: later passes or the hardware need what they
/// do, at least for some programs. -disable-scalarrepl replaces SROA in most.
static constexpr StringLiteral RequiredPasses[] = {
    "always-inline",
    "assumption-cache-tracker",
    "basic-aa",
    "finalize-isel",
    "globaldce",
    "indexed-vectors",
    "KernelSPLockInitPass",
    "kgpu-block-order",
    "kgpu-break-complex-expr",
    "kgpu-buffer-preload",
    "kgpu-builtin-local-memory",
    "kgpu-captured-resources",
    "kgpu-chip-questions",
    "kgpu-const-reg-alloc",
    "kgpu-deferred-kills",
    "kgpu-early-preamble",
    "kgpu-generic-memory",
    "kgpu-global-packing",
    "kgpu-inline-resource-functions",
    "kgpu-instruction-validator",
    "kgpu-integer-expansion",
    "kgpu-iteration-verifier",
    "kgpu-keep-loop-exits",
    "kgpu-kernel-elimination",
    "kgpu-kernel-stubs",
    "kgpu-last-input-read",
    "kgpu-latency-handler",
    "kgpu-local-addr-alloc",
    "kgpu-loop-gate-insertion",
    "kgpu-mark-uncallable-functions",
    "kgpu-memory-loops",
    "kgpu-narrow-vector-stores",
    "kgpu-normalize",
    "kgpu-opaque-generic-pointers",
    "kgpu-output-writes",
    "kgpu-post-latency",
    "kgpu-post-sched-fixups",
    "kgpu-pre-emit",
    "kgpu-pre-latency",
    "kgpu-preamble-promotion",
    "kgpu-printf-lowering",
    "kgpu-profiling",
    "kgpu-quad-operations",
    "kgpu-reg-rewriter",
    "kgpu-reg-usage-collector",
    "kgpu-regalloc",
    "kgpu-release-ordering",
    "kgpu-replace-fdiv",
    "kgpu-resume-count",
    "kgpu-safe-mode-nop",
    "kgpu-sample-feedback",
    "kgpu-subgroup-arithmetic",
    "kgpu-substates",
    "kgpu-uncalled-functions",
    "UnifiedExpansion",
    "kgpu-vector-hint",
    "kgpu-verify",
    "kgpu-weak-functions",
    "KGPUCallGraphSCC",
    "KGPUEmulate",
    "KGPUGlobalRegAlloc",
    "KGPUInstructionSelector",
    "KGPUISelPrepare",
    "KGPULiteralLowering",
    "KGPUScalarization",
    "livevars",
    "localize-init-globals",
    "LowerHighLevelIntrinsics",
    "LowerToKillpass",
    "mergereturn",
    "phi-node-elimination",
    "preamble-preload",
    "prologepilog",
    "sroa",
    "targetlibinfo",
    "tti",
    "twoaddressinstruction",
    "virtregrewriter",
};

static bool isOptional(const PassInfo *Info) {
  return Info && !is_contained(RequiredPasses, Info->getPassArgument());
}

namespace {
/// Parses the names of optional passes. LLVM's parser would lock the registry
/// for writing, but a forked child may find it locked for reading.
class OptionalPassNames : public cl::parser<const PassInfo *> {
public:
  using cl::parser<const PassInfo *>::parser;
  bool parse(cl::Option &O, StringRef, StringRef Name, const PassInfo *&Info) {
    Info = PassRegistry::getPassRegistry()->getPassInfo(Name);
    return !isOptional(Info) &&
           O.error("No pass '" + Name + "' can be left out");
  }
};

struct PassOptions {
  cl::list<const PassInfo *, bool, OptionalPassNames> LeftOut{
      "leave-out", cl::CommaSeparated, cl::Hidden, cl::value_desc("passes"),
      cl::desc("Leave out these passes")};
  const cl::opt<int> &Limit = *static_cast<cl::opt<int> *>(
      cl::getRegisteredOptions().lookup("opt-bisect-limit"));
};
} // namespace

/// Null until declareLeaveOut: most processes set no options.
static PassOptions *Set;

static std::atomic<int> NumCounted{0};

void KGPU::declareLeaveOut() {
  if (!Set)
    Set = new PassOptions;
}

bool KGPU::mayHavePassOptions() { return Set; }

bool KGPU::isCountingPasses() {
  return Set && Set->Limit != OptBisect::Disabled;
}

void KGPU::restartPassCount() { NumCounted = 0; }

/// Counts a pass, and prints the same line as LLVM's OptBisect, which would
/// only count the passes that query it.
static bool isBeyondLimit(StringRef Pass, StringRef Function) {
  const int Number = ++NumCounted;
  const bool Runs = Set->Limit == -1 || Number <= Set->Limit;
  errs() << "BISECT: " << (Runs ? "" : "NOT ") << "running pass (" << Number
         << ") " << Pass << " on "
         << (Function.empty() ? "module" : "function (" + Function + ")")
         << '\n';
  return !Runs;
}

bool KGPU::isLeftOut(const void *ID, StringRef Function) {
  if (!Set || (Set->LeftOut.empty() && !isCountingPasses()))
    return false;
  const PassInfo *Info = PassRegistry::getPassRegistry()->getPassInfo(ID);
  return isOptional(Info) &&
         (is_contained(Set->LeftOut, Info) ||
          (isCountingPasses() &&
           isBeyondLimit(Info->getPassArgument(), Function)));
}
