//===- SplitCallGraph.cpp - Clone functions that kernels share ------------===//
//
// Clones functions so that each is called by a single kernel. The runtime can
// then load the code of one kernel alone. The first kernel that reaches a
// function uses the original, and other kernels get copies.
//
// All kernels keep sharing their functions if the copies would be large, and
// larger than the program, or if kernels enqueue others or communicate through
// pipes: the runtime then needs these kernels together.
//
//===----------------------------------------------------------------------===//

#include "IR/AttributeWord.h"
#include "IR/CodeSize.h"
#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "IR/KernelQueries.h"
#include "IR/Metadata/Marks.h"
#include "Passes.h"
#include "Transforms/OpenCL/OpenCLPasses.h"
#include "llvm/ADT/SetVector.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/Module.h"
#include "llvm/Pass.h"
#include "llvm/Transforms/Utils/Cloning.h"

using namespace llvm;

namespace {
class SplitCallGraph : public ModulePass {
public:
  static char ID;
  SplitCallGraph() : ModulePass(ID) {}
  bool runOnModule(Module &M) override;
};
} // namespace

/// Whether kernels of \p M enqueue others or communicate through pipes, so that
/// the runtime needs them together.
static bool hasInteractingKernels(const Module &M) {
  return any_of(M, [](const Function &F) {
    return KGPU::getAttributeWord(F).has(KGPU::AttrHasKEKEnqueue) ||
           (KGPU::getIntrinsicID(F) == Intrinsic::kgpu_get_pipe_info &&
            !F.use_empty());
  });
}

static CallBase *getDirectCall(Instruction &I) {
  auto *Call = dyn_cast<CallBase>(&I);
  const Function *Callee = Call ? Call->getCalledFunction() : nullptr;
  return Callee && !Callee->isDeclaration() ? Call : nullptr;
}

/// \p Kernel and all functions with a body that it calls, directly or
/// indirectly.
static SetVector<Function *> getReachableFunctions(Function &Kernel) {
  SetVector<Function *> Found;
  Found.insert(&Kernel);
  for (unsigned I = 0; I != Found.size(); ++I)
    for (Instruction &Inst : instructions(*Found[I]))
      if (const CallBase *Call = getDirectCall(Inst))
        Found.insert(Call->getCalledFunction());
  return Found;
}

/// Whether the copies would be larger than the whole program, and large enough
/// to matter.
static bool exceedsSizeLimit(const Module &M, ArrayRef<Function *> Kernels) {
  constexpr unsigned AlwaysAllowed = 10000;
  DenseMap<const Function *, unsigned> Sizes;
  unsigned ProgramSize = 0;
  for (const Function &F : M)
    ProgramSize += Sizes[&F] = KGPU::estimateCodeSize(F);
  unsigned Copied = 0;
  SmallPtrSet<const Function *, 16> Owned;
  for (Function *Kernel : Kernels)
    for (const Function *F : getReachableFunctions(*Kernel))
      if (!Owned.insert(F).second) {
        Copied += Sizes[F];
        if (Copied > std::max(AlwaysAllowed, ProgramSize))
          return true;
      }
  return false;
}

bool SplitCallGraph::runOnModule(Module &M) {
  SmallVector<Function *, 8> Kernels;
  for (Function &F : M)
    if (!F.isDeclaration() && KGPU::isOpenclKernelFunction(F))
      Kernels.push_back(&F);
  if (Kernels.size() < 2 || hasInteractingKernels(M) ||
      exceedsSizeLimit(M, Kernels))
    return false;

  SmallPtrSet<const Function *, 16> Owned;
  // Redirects calls after all copies are made. Otherwise later kernels could
  // reach copies through functions that they share, and would clone them, too.
  SmallVector<std::pair<CallBase *, Function *>, 16> RedirectedCalls;
  for (Function *Kernel : Kernels) {
    const SetVector<Function *> Functions = getReachableFunctions(*Kernel);
    DenseMap<const Function *, Function *> Copies;
    for (Function *F : Functions)
      if (!Owned.insert(F).second) {
        ValueToValueMapTy Values;
        Copies[F] = CloneFunction(F, Values);
      }
    for (Function *F : Functions) {
      Function *Copy = Copies.lookup(F);
      for (Instruction &I : instructions(Copy ? *Copy : *F))
        if (CallBase *Call = getDirectCall(I))
          if (Function *Callee = Copies.lookup(Call->getCalledFunction()))
            RedirectedCalls.emplace_back(Call, Callee);
    }
  }
  for (const auto &[Call, Callee] : RedirectedCalls)
    Call->setCalledFunction(Callee);
  M.getOrInsertNamedMetadata(KGPU::Mark::SplitProgram);
  return true;
}

char SplitCallGraph::ID;
INITIALIZE_PASS(SplitCallGraph, "KGPUSplitCallGraphPass",
                "Split call graph per kernel call", false, false)

ModulePass *llvm::createKGPUSplitCallGraphPass() { return new SplitCallGraph; }
