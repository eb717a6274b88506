//===- LinkSteps.cpp - What happens to modules while they are linked ------===//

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
#include "llvm/IR/Module.h"
#include "llvm/Linker/Linker.h"
#include "llvm/Support/raw_ostream.h"
#include "llvm/Transforms/Utils/Cloning.h"
#include "llvm/Transforms/Utils/PromoteMemToReg.h"

using namespace clang;
using namespace llvm;

bool clanglib::PreLinkTimeOptimize(Module &M) {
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

/// Sources that were compiled with different costs are linked with the highest.
static void agreeOnShuffleVectorCost(Module &A, Module &B) {
  const uint32_t CostA = KGPU::getShuffleVectorCost(A),
                 CostB = KGPU::getShuffleVectorCost(B);
  if (CostA && CostB && CostA != CostB)
    KGPU::setShuffleVectorCost(CostA < CostB ? A : B, std::max(CostA, CostB));
}

/// What one source promises of its offsets, another one may not keep.
static void agreeOnOffsets(Module &A, Module &B) {
  NamedMDNode *const OfA = A.getNamedMetadata(KGPU::Mark::NonNegativeOffsets),
                     *const OfB =
                         B.getNamedMetadata(KGPU::Mark::NonNegativeOffsets);
  if (OfA && !OfB)
    A.eraseNamedMetadata(OfA);
  else if (OfB && !OfA)
    B.eraseNamedMetadata(OfB);
}

/// Functions of several sources may have one name, and so have their blocks.
/// Nobody asks for the kernels of those by name.
static void renameBlocks(const Module &Destination, Module &Source) {
  for (Function &F : Source) {
    if (!KGPU::getAttributeWord(F).has(KGPU::AttrBlockInvoker))
      continue;
    const std::string Name = F.getName().str();
    for (unsigned N = 2; Destination.getNamedValue(F.getName()); ++N)
      F.setName(Name + "_" + Twine(N));
  }
}

/// Whether \p F is an inline function that nobody but its own source calls.
static bool isOwnInlineFunction(const Function &F) {
  return !F.isDeclaration() && F.hasLinkOnceODRLinkage();
}

/// Leaves the name of \p F to sources that only declare it, until one defines
/// it for all. Its own source calls a copy.
static void offerToOthers(Function &F) {
  ValueToValueMapTy Values;
  Function *Own = CloneFunction(&F, Values);
  Own->setLinkage(GlobalValue::InternalLinkage);
  F.replaceAllUsesWith(Own);
  F.setLinkage(GlobalValue::LinkOnceAnyLinkage);
}

/// An inline function is there for its own source. Others may have one of the
/// same name that does something else, if only by the value of a macro.
static void separateInlineFunctions(Module &Destination, Module &Source) {
  for (Function &F : make_early_inc_range(Source)) {
    Function *Other = Destination.getFunction(F.getName());
    if (!Other || F.hasLocalLinkage() || Other->hasLocalLinkage())
      continue;
    if (F.isDeclaration() && isOwnInlineFunction(*Other))
      offerToOthers(*Other);
    else if (Other->isDeclaration() && isOwnInlineFunction(F))
      offerToOthers(F);
    else if (isOwnInlineFunction(F))
      F.setLinkage(GlobalValue::InternalLinkage);
    else if (isOwnInlineFunction(*Other))
      Other->setLinkage(GlobalValue::InternalLinkage);
  }
}

bool clanglib::Link(Module &Destination, std::unique_ptr<Module> Source) {
  agreeOnShuffleVectorCost(Destination, *Source);
  agreeOnOffsets(Destination, *Source);
  separateInlineFunctions(Destination, *Source);
  renameBlocks(Destination, *Source);
  return !Linker::linkModules(Destination, std::move(Source)) &&
         !Context->getNumErrors();
}

/// Whether nobody has to define \p G.
static bool isKnownWithoutBody(const GlobalObject &G) {
  const auto *F = dyn_cast<Function>(&G);
  // The code generator drops calls of _assert.
  return !G.isDeclaration() || G.use_empty() ||
         (F && (KGPU::getIntrinsicID(*F) || F->getName() == "_assert"));
}

/// Those of a header may call what only other programs have.
static void dropUncalledInlineFunctions(Module &M) {
  for (bool HasDropped = true; std::exchange(HasDropped, false);)
    for (Function &F : make_early_inc_range(M))
      if (F.hasLinkOnceLinkage() && F.use_empty()) {
        F.eraseFromParent();
        HasDropped = true;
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
    if (!isKnownWithoutBody(V))
      Refuse("Undefined variable", V);
  for (Function &F : M) {
    if (!isKnownWithoutBody(F))
      Refuse("Undefined function", F);
    else if (!F.isDeclaration() && !KGPU::fitCalls(F))
      Refuse("Wrong arguments in a call of function", F);
  }
  return Resolved;
}

/// Whether \p M was compiled without optimisation.
static bool keepsLocalsInMemory(const Module &M) {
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
    return runModulePasses(M, Objects, Add, getListKey(Name));
  };
  // Optimised functions that stay as they were have nothing left to simplify.
  const bool IsRaw = keepsLocalsInMemory(M);
  const bool Changed = (IsRaw || ModuleShape(M).HasCalls) &&
                       Run("inlining", [&](PassList &Passes) {
                         KGPU::addInliningPasses(Passes, Options.OptLevel);
                       });
  if (Optimize && (Changed || IsRaw))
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
  // What calls of printf print belongs to the request, and so do the passes.
  const FoldingSetNodeID Key =
      Prints ? FoldingSetNodeID()
             : getListKey(Options.KernelCentricLayout ? "closing by kernels"
                                                      : "closing");
  runModulePasses(
      M, Objects,
      [&](PassList &Passes) {
        KGPU::addLinkClosingPasses(Passes, Prints ? &PrintfMetadata : nullptr,
                                   Options.KernelCentricLayout);
      },
      Key);
}
