//===- PostponedFunctions.cpp - Optimise only functions that kernels use --===//

#include "Pipeline/PostponedFunctions.h"
#include "llvm/ADT/SmallPtrSet.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Module.h"

using namespace llvm;

static constexpr char Postponed[] = "kgpu-postponed";
static constexpr char Held[] = "kgpu-held";

static bool isKernel(const Function &F) {
  return F.getCallingConv() == CallingConv::SPIR_KERNEL;
}

/// Returns the kernels, and all functions, variables and other constants that
/// they or lists such as llvm.used reference, directly or not.
static SmallPtrSet<const Value *, 32> findReferenced(const Module &M) {
  SmallPtrSet<const Value *, 32> Referenced;
  SmallVector<const Value *, 32> Worklist;
  const auto Visit = [&](const Value *V) {
    if (isa<Constant>(V) && Referenced.insert(V).second)
      Worklist.push_back(V);
  };
  for (const Function &F : M)
    if (isKernel(F))
      Visit(&F);
  for (const GlobalVariable &V : M.globals())
    if (V.hasAppendingLinkage())
      Visit(&V);
  while (!Worklist.empty()) {
    const auto *Next = cast<User>(Worklist.pop_back_val());
    for_each(Next->operand_values(), Visit);
    if (const auto *F = dyn_cast<Function>(Next))
      for (const Instruction &I : instructions(*F))
        for_each(I.operand_values(), Visit);
  }
  return Referenced;
}

void llvm::postponeUnreferenced(Module &M) {
  if (none_of(M, isKernel))
    return;
  const auto Referenced = findReferenced(M);
  for (Function &F : M)
    if (!F.isDeclaration() && !Referenced.count(&F))
      F.addFnAttr(Postponed);
}

SmallVector<Function *, 0> llvm::takePostponed(Module &M) {
  SmallVector<Function *, 0> Taken;
  if (none_of(M, isPostponed))
    return Taken;
  const auto Referenced = findReferenced(M);
  SmallVector<Function *, 0> Dead;
  for (Function &F : M)
    if (Referenced.count(&F)) {
      if (isPostponed(F))
        Taken.push_back(&F);
      F.removeFnAttr(Postponed);
    } else if (!F.isDeclaration()) {
      Dead.push_back(&F);
    }
  for (Function *F : Dead)
    F->deleteBody(); // Removes their calls of each other.
  for (Function *F : Dead)
    if (F->use_empty())
      F->eraseFromParent();
  return Taken;
}

bool llvm::isPostponed(const Function &F) {
  return F.hasFnAttribute(Postponed);
}

/// Whether \p F has an attribute that isn't compatible with `optnone`, or that
/// the destructor of ScopedOptNone would remove.
static bool conflictsWithOptNone(const Function &F) {
  return any_of(ArrayRef({Attribute::AlwaysInline, Attribute::NoInline,
                          Attribute::OptimizeForSize, Attribute::MinSize}),
                [&](Attribute::AttrKind A) { return F.hasFnAttribute(A); });
}

// LLVM's passes skip functions with `optnone`, which requires `noinline`.
ScopedOptNone::ScopedOptNone(Module &M,
                             function_ref<bool(const Function &)> ShouldSkip)
    : M(M) {
  for (Function &F : M)
    if (!F.isDeclaration() && !conflictsWithOptNone(F) && ShouldSkip(F)) {
      F.addFnAttr(Held);
      F.addFnAttr(Attribute::NoInline);
      F.addFnAttr(Attribute::OptimizeNone);
    }
}

ScopedOptNone::~ScopedOptNone() {
  for (Function &F : M)
    if (F.hasFnAttribute(Held)) {
      F.removeFnAttr(Held);
      F.removeFnAttr(Attribute::NoInline);
      F.removeFnAttr(Attribute::OptimizeNone);
    }
}
