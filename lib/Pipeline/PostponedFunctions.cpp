//===- PostponedFunctions.cpp - Functions that no kernel reaches ----------===//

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

/// Kernels, what they call, and whatever else they name.
static SmallPtrSet<const Value *, 32> findReached(const Module &M) {
  SmallPtrSet<const Value *, 32> Reached;
  SmallVector<const Value *, 32> Work;
  const auto Reach = [&](const Value *V) {
    if (isa<Constant>(V) && Reached.insert(V).second)
      Work.push_back(V);
  };
  for (const Function &F : M)
    if (isKernel(F))
      Reach(&F);
  for (const GlobalVariable &V : M.globals())
    if (V.hasAppendingLinkage()) // names what has to stay
      Reach(&V);
  while (!Work.empty()) {
    const auto *Next = cast<User>(Work.pop_back_val());
    for_each(Next->operand_values(), Reach);
    if (const auto *F = dyn_cast<Function>(Next))
      for (const Instruction &I : instructions(*F))
        for_each(I.operand_values(), Reach);
  }
  return Reached;
}

void llvm::postponeUnreached(Module &M) {
  if (none_of(M, isKernel))
    return;
  const auto Reached = findReached(M);
  for (Function &F : M)
    if (!F.isDeclaration() && !Reached.count(&F))
      F.addFnAttr(Postponed);
}

SmallVector<Function *, 0> llvm::takePostponed(Module &M) {
  SmallVector<Function *, 0> Taken;
  if (none_of(M, isPostponed))
    return Taken;
  const auto Reached = findReached(M);
  SmallVector<Function *, 0> Dead;
  for (Function &F : M)
    if (Reached.count(&F)) {
      if (isPostponed(F))
        Taken.push_back(&F);
      F.removeFnAttr(Postponed);
    } else if (!F.isDeclaration()) {
      Dead.push_back(&F);
    }
  for (Function *F : Dead)
    F->deleteBody(); // they call each other
  for (Function *F : Dead)
    if (F->use_empty())
      F->eraseFromParent();
  return Taken;
}

bool llvm::isPostponed(const Function &F) {
  return F.hasFnAttribute(Postponed);
}

/// Whether \p F could not carry what holds it.
static bool isFixed(const Function &F) {
  return any_of(ArrayRef({Attribute::AlwaysInline, Attribute::NoInline,
                          Attribute::OptimizeForSize, Attribute::MinSize}),
                [&](Attribute::AttrKind A) { return F.hasFnAttribute(A); });
}

// Stock passes leave functions alone that say so, which must not be inlined
// either.
ScopedOptNone::ScopedOptNone(Module &M,
                             function_ref<bool(const Function &)> Holds)
    : M(M) {
  for (Function &F : M)
    if (!F.isDeclaration() && !isFixed(F) && Holds(F)) {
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
