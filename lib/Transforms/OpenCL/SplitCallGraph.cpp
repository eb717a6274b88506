//===- SplitCallGraph.cpp - Functions that belong to one kernel (cloning) -===//
//
// Afterwards the runtime can load the code of one kernel without the others'.
// The first kernel that reaches a function keeps it, the others get copies.
// Where these would be most of the program, all kernels share their functions.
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

/// Programs whose kernels also meet on the device.
static bool isShared(const Module &M) {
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

/// All functions with a body below \p Kernel, each once.
static SetVector<Function *> findFunctions(Function &Kernel) {
  SetVector<Function *> Found;
  Found.insert(&Kernel);
  for (unsigned I = 0; I != Found.size(); ++I)
    for (Instruction &Inst : instructions(*Found[I]))
      if (const CallBase *Call = getDirectCall(Inst))
        Found.insert(Call->getCalledFunction());
  return Found;
}

/// Whether copies would be longer than all that the program has. What is short
/// takes no time anyway.
static bool copiesTooMuch(const Module &M, ArrayRef<Function *> Kernels) {
  constexpr unsigned Short = 10000;
  DenseMap<const Function *, unsigned> Sizes;
  unsigned All = 0;
  for (const Function &F : M)
    All += Sizes[&F] = KGPU::estimateCodeSize(F);
  unsigned Copied = 0;
  SmallPtrSet<const Function *, 16> Owned;
  for (Function *Kernel : Kernels)
    for (const Function *F : findFunctions(*Kernel))
      if (!Owned.insert(F).second) {
        Copied += Sizes[F];
        if (Copied > std::max(Short, All))
          return true;
      }
  return false;
}

bool SplitCallGraph::runOnModule(Module &M) {
  SmallVector<Function *, 8> Kernels;
  for (Function &F : M)
    if (!F.isDeclaration() && KGPU::isOpenclKernelFunction(F))
      Kernels.push_back(&F);
  if (Kernels.size() < 2 || isShared(M) || copiesTooMuch(M, Kernels))
    return false;

  SmallPtrSet<const Function *, 16> Owned;
  // Functions call the originals until all copies are made: who copied one that
  // calls copies already would copy these again, beside their originals.
  SmallVector<std::pair<CallBase *, Function *>, 16> Redirected;
  for (Function *Kernel : Kernels) {
    const SetVector<Function *> Functions = findFunctions(*Kernel);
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
            Redirected.emplace_back(Call, Callee);
    }
  }
  for (const auto &[Call, Callee] : Redirected)
    Call->setCalledFunction(Callee);
  M.getOrInsertNamedMetadata(KGPU::Mark::SplitProgram);
  return true;
}

char SplitCallGraph::ID;
INITIALIZE_PASS(SplitCallGraph, "KGPUSplitCallGraphPass",
                "Split call graph per kernel call", false, false)

ModulePass *llvm::createKGPUSplitCallGraphPass() { return new SplitCallGraph; }
