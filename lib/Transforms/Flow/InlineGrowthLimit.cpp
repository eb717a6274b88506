//===- InlineGrowthLimit.cpp - Limit code growth from nested inlining -----===//
//
// Marks calls as noinline that would add too much code to the caller: not by
// the callee alone, but by the functions that it calls, which are inlined with
// it. Calls of always_inline functions, and of functions with a single use, are
// never marked.
//
// The inliner decides about each call alone. It may defer inlining into a
// function to keep that small enough for all of its callers, which then get the
// function's callees, too: code doubles with each level at which functions call
// the next one twice. This pass adds up all levels.
//
//===----------------------------------------------------------------------===//

#include "IR/CodeSize.h"
#include "Passes.h"
#include "Transforms/Flow/FlowPasses.h"
#include "llvm/ADT/MapVector.h"
#include "llvm/ADT/SCCIterator.h"
#include "llvm/Analysis/CallGraph.h"
#include "llvm/IR/Module.h"
#include "llvm/Pass.h"
#include "llvm/Support/MathExtras.h"

using namespace llvm;

/// The limit for instructions that a caller gets from the callees of one
/// function that it calls.
static constexpr unsigned MaxNested = 8000;

namespace {
class InlineGrowthLimit : public ModulePass {
public:
  static char ID;
  InlineGrowthLimit() : ModulePass(ID) {}
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.addRequired<CallGraphWrapperPass>();
    AU.setPreservesAll();
  }
  bool runOnModule(Module &M) override;
};
} // namespace

char InlineGrowthLimit::ID;
INITIALIZE_PASS_BEGIN(InlineGrowthLimit, "kgpu-inline-growth-limit",
                      "Limit code growth from nested inlining", false, false)
INITIALIZE_PASS_DEPENDENCY(CallGraphWrapperPass)
INITIALIZE_PASS_END(InlineGrowthLimit, "kgpu-inline-growth-limit",
                    "Limit code growth from nested inlining", false, false)

ModulePass *llvm::createInlineGrowthLimitPass() {
  return new InlineGrowthLimit;
}

namespace {
/// Estimated numbers of instructions that inlining a function adds.
struct FunctionSize {
  unsigned Own = 0;
  unsigned Nested = 0; ///< From its callees.
};
using FunctionSizes = DenseMap<const Function *, FunctionSize>;
} // namespace

/// The instructions that each of \p Count calls adds, without nested ones. The
/// inliner accepts more only if constant arguments remove most of them.
static unsigned getOwnSize(const FunctionSize &Callee, unsigned Count) {
  constexpr unsigned ForEach = 50, ForAll = 800;
  return std::min(Callee.Own, std::max(ForEach, ForAll / Count));
}

/// Whether \p Callee is inlined in any case, or without growth, as its only
/// call disappears.
static bool ignoresLimit(const Function &Callee) {
  return Callee.hasFnAttribute(Attribute::AlwaysInline) || Callee.hasOneUse();
}

/// Marks calls in \p Caller, and returns how many instructions inlining the
/// other ones adds.
static unsigned limitCalls(const CallGraphNode &Caller,
                           const FunctionSizes &Sizes, bool &Changed) {
  SmallMapVector<const Function *, SmallVector<CallBase *, 4>, 8> Calls;
  for (const auto &[CallSite, Callee] : Caller)
    if (const Function *F = Callee->getFunction();
        F && !F->isDeclaration() && CallSite && *CallSite)
      if (auto *Call = cast<CallBase>(*CallSite); !Call->isNoInline())
        Calls[F].push_back(Call);
  unsigned Sum = 0;
  for (const auto &[Callee, CallSites] : Calls) {
    const FunctionSize Size = Sizes.lookup(Callee);
    const unsigned Count = CallSites.size();
    if (SaturatingMultiply(Count, Size.Nested) <= MaxNested ||
        ignoresLimit(*Callee)) {
      Sum = SaturatingMultiplyAdd(
          Count, SaturatingAdd(Size.Nested, getOwnSize(Size, Count)), Sum);
      continue;
    }
    for (CallBase *Call : CallSites)
      Call->setIsNoInline();
    Changed = true;
  }
  return Sum;
}

bool InlineGrowthLimit::runOnModule(Module &M) {
  FunctionSizes Sizes;
  bool Changed = false;
  // Bottom-up: callees first.
  auto &Graph = getAnalysis<CallGraphWrapperPass>().getCallGraph();
  for (auto Cycle = scc_begin(&Graph); !Cycle.isAtEnd(); ++Cycle)
    for (const CallGraphNode *Node : *Cycle)
      if (const Function *F = Node->getFunction(); F && !F->isDeclaration())
        Sizes[F] = {KGPU::estimateCodeSize(*F),
                    limitCalls(*Node, Sizes, Changed)};
  return Changed;
}
