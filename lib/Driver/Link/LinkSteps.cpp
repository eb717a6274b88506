//===- LinkSteps.cpp - Link modules and optimise the program --------------===//

#include "Builtins/Foreign/ForeignCalls.h"
#include "Builtins/Library/BuiltinLibrary.h"
#include "Driver/Bitcode.h"
#include "Driver/Instance.h"
#include "Driver/Link/KernelCalls.h"
#include "IR/AttributeWord.h"
#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "IR/KernelQueries.h"
#include "IR/Metadata/Marks.h"
#include "IR/Metadata/ShuffleVectorCost.h"
#include "Pipeline/PassList.h"
#include "Pipeline/PassManagerBuilder.h"
#include "Pipeline/RequestPipelines.h"
#include "Support/WriteFile.h"
#include "Transforms/Arrays/FlatStructures.h"
#include "llvm/IR/Module.h"
#include "llvm/Linker/Linker.h"
#include "llvm/Support/raw_ostream.h"
#include "llvm/Transforms/Utils/Cloning.h"
#include "llvm/Transforms/Utils/PromoteMemToReg.h"

using namespace clang;
using namespace llvm;

bool clanglib::PreLinkTimeOptimize(Module &M) {
  KGPU::recordUnknownStructures(M);
  if (!Options.RunPreLinkOptimization)
    return true;
  if (Options.RayTracingKernel)
    M.getOrInsertNamedMetadata(KGPU::Mark::RayTracingKernel);
  if (Options.NoSubgroupIFP)
    M.getOrInsertNamedMetadata(KGPU::Mark::NoSubGroupProgress);
  KGPU::resolveBuiltinCalls(M);
  KGPU::lowerBuiltins(M, getBuiltinOptions());
  return EmitBackendOutput(M, /*BeforeLink=*/true);
}

/// If the sources were compiled with different costs, sets both to the higher
/// one.
static void mergeShuffleVectorCosts(Module &A, Module &B) {
  const uint32_t CostA = KGPU::getShuffleVectorCost(A),
                 CostB = KGPU::getShuffleVectorCost(B);
  if (CostA && CostB && CostA != CostB)
    KGPU::setShuffleVectorCost(CostA < CostB ? A : B, std::max(CostA, CostB));
}

/// Removes the mark for non-negative offsets unless both sources have it.
static void mergeOffsetMarks(Module &A, Module &B) {
  NamedMDNode *const MarkA = A.getNamedMetadata(KGPU::Mark::NonNegativeOffsets),
                     *const MarkB =
                         B.getNamedMetadata(KGPU::Mark::NonNegativeOffsets);
  if (MarkA && !MarkB)
    A.eraseNamedMetadata(MarkA);
  else if (MarkB && !MarkA)
    B.eraseNamedMetadata(MarkB);
}

/// Renames invoke functions of blocks in \p Source that conflict with those in
/// \p Destination: functions in both modules may have the same name, and blocks
/// are named after them. The runtime doesn't query the kernels of blocks by
/// name.
static void renameBlockInvokers(const Module &Destination, Module &Source) {
  for (Function &F : Source) {
    if (!KGPU::getAttributeWord(F).has(KGPU::AttrBlockInvoker))
      continue;
    const std::string Name = F.getName().str();
    for (unsigned N = 2; Destination.getNamedValue(F.getName()); ++N)
      F.setName(Name + "_" + Twine(N));
  }
}

/// Whether \p F is the definition of an inline function, for its own source.
static bool isInlineDefinition(const Function &F) {
  return !F.isDeclaration() && F.hasLinkOnceODRLinkage();
}

/// Makes \p F available to sources that only declare it, unless another source
/// defines it. Its own source calls an internal copy.
static void exportInlineFunction(Function &F) {
  ValueToValueMapTy Values;
  Function *Internal = CloneFunction(&F, Values);
  Internal->setLinkage(GlobalValue::InternalLinkage);
  F.replaceAllUsesWith(Internal);
  F.setLinkage(GlobalValue::LinkOnceAnyLinkage);
}

/// Keeps the inline functions of both modules separate. Functions with the same
/// name can differ, for example by the value of a macro.
static void separateInlineFunctions(Module &Destination, Module &Source) {
  for (Function &F : make_early_inc_range(Source)) {
    Function *Other = Destination.getFunction(F.getName());
    if (!Other || F.hasLocalLinkage() || Other->hasLocalLinkage())
      continue;
    if (F.isDeclaration() && isInlineDefinition(*Other))
      exportInlineFunction(*Other);
    else if (Other->isDeclaration() && isInlineDefinition(F))
      exportInlineFunction(F);
    else if (isInlineDefinition(F))
      F.setLinkage(GlobalValue::InternalLinkage);
    else if (isInlineDefinition(*Other))
      Other->setLinkage(GlobalValue::InternalLinkage);
  }
}

bool clanglib::Link(Module &Destination, std::unique_ptr<Module> Source) {
  mergeShuffleVectorCosts(Destination, *Source);
  mergeOffsetMarks(Destination, *Source);
  separateInlineFunctions(Destination, *Source);
  renameBlockInvokers(Destination, *Source);
  return !Linker::linkModules(Destination, std::move(Source)) &&
         !Context->getNumErrors();
}

/// Whether \p G is defined, or needs no definition.
static bool isResolved(const GlobalObject &G) {
  const auto *F = dyn_cast<Function>(&G);
  // The code generator drops calls of _assert.
  return !G.isDeclaration() || G.use_empty() ||
         (F && (KGPU::getIntrinsicID(*F) || F->getName() == "_assert"));
}

/// Erases unused inline functions: those of a header may call functions that
/// this program doesn't define.
static void dropUncalledInlineFunctions(Module &M) {
  for (bool Changed = true; std::exchange(Changed, false);)
    for (Function &F : make_early_inc_range(M))
      if (F.hasLinkOnceLinkage() && F.use_empty()) {
        F.eraseFromParent();
        Changed = true;
      }
}

bool clanglib::resolveSymbols(Module &M) {
  dropUncalledInlineFunctions(M);
  if (KGPU::resolveKnownNames(M)) {
    KGPU::lowerBuiltins(M, getBuiltinOptions());
    KGPU::linkBuiltinLibrary(M);
  }
  bool Resolved = true;
  const auto Refuse = [&](const char *Fault, const GlobalObject &G) {
    *BuildLog << Fault << " '" << G.getName() << "'\n";
    Resolved = false;
  };
  for (GlobalVariable &V : M.globals())
    if (!isResolved(V))
      Refuse("Undefined variable", V);
  for (Function &F : M) {
    if (!isResolved(F))
      Refuse("Undefined function", F);
    else if (!F.isDeclaration() && !KGPU::fixMismatchedCalls(F))
      Refuse("Wrong arguments in a call of function", F);
  }
  return Resolved;
}

/// Whether \p M was compiled without optimisation.
static bool hasPromotableAlloca(const Module &M) {
  return any_of(M, [](const Function &F) {
    return !F.isDeclaration() &&
           any_of(F.getEntryBlock(), [](const Instruction &I) {
             const auto *Local = dyn_cast<AllocaInst>(&I);
             return Local && isAllocaPromotable(Local);
           });
  });
}

void clanglib::PostLinkTimeOptimize(Module &M) {
  InsertShaderLangGV(M);
  const bool Optimize = Options.OptLevel != 0;
  for (Function &F : M)
    if (!F.isDeclaration() && !KGPU::isOpenclKernelFunction(F))
      F.setLinkage(GlobalValue::InternalLinkage);
  optimizePostponed(M);
  const auto Run = [&](StringRef Name, function_ref<void(PassList &)> Add) {
    return runModulePasses(M, Objects, Add, getPipelineKey(Name));
  };
  // Optimised functions only have to be simplified again if inlining has
  // changed them.
  const bool IsUnoptimized = hasPromotableAlloca(M);
  const bool Changed = (IsUnoptimized || ModuleShape(M).HasCalls) &&
                       Run("inlining", [&](PassList &Passes) {
                         KGPU::addInliningPasses(Passes, Options.OptLevel);
                       });
  if (Optimize && (Changed || IsUnoptimized))
    Run("simplifying", KGPU::addSimplifyingPasses);
  Run("link",
      [&](PassList &Passes) { KGPU::addLinkPasses(Passes, Options.OptLevel); });
  if (Options.PostLinkBitcodeFile.empty())
    return;
  SmallVector<char, 0> Bytes;
  writeBitcode(M, Bytes);
  if (std::error_code Error =
          writeFile(Options.PostLinkBitcodeFile, {Bytes.data(), Bytes.size()}))
    *BuildLog << "Failed to write '" << Options.PostLinkBitcodeFile
              << "': " << Error.message() << '\n';
}

void clanglib::MinLinkCLRuntime(Module &M) {
  PrintfMetadata.clear();
  const bool Prints = any_of(M, [](const Function &F) {
    return KGPU::getIntrinsicID(F) == Intrinsic::kgpu_printf;
  });
  // With printf, the passes refer to the metadata of this request, so they must
  // not be cached.
  const FoldingSetNodeID Key =
      Prints ? FoldingSetNodeID()
             : getPipelineKey(Options.KernelCentricLayout ? "closing by kernels"
                                                          : "closing");
  runModulePasses(
      M, Objects,
      [&](PassList &Passes) {
        KGPU::addLinkClosingPasses(Passes, Prints ? &PrintfMetadata : nullptr,
                                   Options.KernelCentricLayout);
      },
      Key);
}
