//===- InlineGrowthLimit.cpp - Calls that would bring too many others -----===//
//
// The inliner weighs each call alone. It leaves a function short as long as
// that lets all callers take it, and gives them what it calls afterwards: code
// doubles with each level at which functions call the last one twice. Here all
// levels count at once.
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

/// How many instructions a caller may get from what one of its functions calls.
static constexpr unsigned MostNested = 8000;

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
                      "Keep calls that would bring too many others", false,
                      false)
INITIALIZE_PASS_DEPENDENCY(CallGraphWrapperPass)
INITIALIZE_PASS_END(InlineGrowthLimit, "kgpu-inline-growth-limit",
                    "Keep calls that would bring too many others", false, false)

ModulePass *llvm::createInlineGrowthLimitPass() {
  return new InlineGrowthLimit;
}

namespace {
/// How many instructions calls of a function may bring.
struct FunctionSize {
  unsigned Own = 0;
  unsigned Nested = 0; ///< from all that it calls
};
using FunctionSizes = DenseMap<const Function *, FunctionSize>;
} // namespace

/// What each of \p Count calls brings itself. The inliner takes more only where
/// little is left of a function, as some arguments are constants.
static unsigned countOwn(const FunctionSize &Callee, unsigned Count) {
  constexpr unsigned ForEach = 50, ForAll = 800;
  return std::min(Callee.Own, std::max(ForEach, ForAll / Count));
}

/// Whether the inliner has no choice, or nothing grows: a function with a
/// single call moves.
static bool mustFollow(const Function &Callee) {
  return Callee.hasFnAttribute(Attribute::AlwaysInline) || Callee.hasOneUse();
}

/// Marks calls in \p Caller, and returns how many instructions it gets from all
/// others.
static unsigned keepCalls(const CallGraphNode &Caller,
                          const FunctionSizes &Sizes, bool &Changed) {
  SmallMapVector<const Function *, SmallVector<CallBase *, 4>, 8> Calls;
  for (const auto &[Place, Callee] : Caller)
    if (const Function *F = Callee->getFunction();
        F && !F->isDeclaration() && Place && *Place)
      if (auto *Call = cast<CallBase>(*Place); !Call->isNoInline())
        Calls[F].push_back(Call);
  unsigned Sum = 0;
  for (const auto &[Callee, Places] : Calls) {
    const FunctionSize Size = Sizes.lookup(Callee);
    const unsigned Count = Places.size();
    if (SaturatingMultiply(Count, Size.Nested) <= MostNested ||
        mustFollow(*Callee)) {
      Sum = SaturatingMultiplyAdd(
          Count, SaturatingAdd(Size.Nested, countOwn(Size, Count)), Sum);
      continue;
    }
    for (CallBase *Call : Places)
      Call->setIsNoInline();
    Changed = true;
  }
  return Sum;
}

bool InlineGrowthLimit::runOnModule(Module &M) {
  FunctionSizes Sizes;
  bool Changed = false;
  // Callees come first.
  auto &Graph = getAnalysis<CallGraphWrapperPass>().getCallGraph();
  for (auto Cycle = scc_begin(&Graph); !Cycle.isAtEnd(); ++Cycle)
    for (const CallGraphNode *Node : *Cycle)
      if (const Function *F = Node->getFunction(); F && !F->isDeclaration())
        Sizes[F] = {KGPU::estimateCodeSize(*F),
                    keepCalls(*Node, Sizes, Changed)};
  return Changed;
}
