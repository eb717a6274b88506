//===- InlineCalls.cpp - Functions that can't be called -------------------===//
//
// Calls pass arguments and results in registers that the convention names. When
// a large work-group leaves fewer than these, a result is too long, or an
// integer has a width that the convention doesn't know, the functions become
// part of their callers. So do those that use the inputs and outputs of a
// shader, or ask for the number of their lane where only the entry function can
// find it.
//
//===----------------------------------------------------------------------===//

#include "Chip/ProgramKind.h"
#include "Chip/TargetFeatures.h"
#include "CodeGen/Prepare/PreparePasses.h"
#include "CodeGen/Prepare/WideIntegers/WidenIntegers.h"
#include "CodeGen/Target/Registers/RegisterBudget.h"
#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "IR/KernelQueries.h"
#include "IR/Rewrite/Inlining.h"
#include "IR/Rewrite/Members.h"
#include "IR/Rewrite/Words.h"
#include "Passes.h"
#include "llvm/IR/DataLayout.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Module.h"
#include "llvm/Pass.h"

using namespace llvm;

namespace {
class MarkUncallableFunctions : public ModulePass {
public:
  static char ID;
  explicit MarkUncallableFunctions(unsigned Registers = 48)
      : ModulePass(ID), Registers(Registers) {}
  bool runOnModule(Module &M) override;

private:
  unsigned Registers;
};
} // namespace

char MarkUncallableFunctions::ID;
INITIALIZE_PASS(MarkUncallableFunctions, "kgpu-mark-uncallable-functions",
                "Mark functions that too few registers are left for", false,
                false)

ModulePass *llvm::createMarkUncallableFunctionsPass(unsigned Registers) {
  return new MarkUncallableFunctions(Registers);
}

/// Nobody says which registers such integers take.
static bool hasOddWidth(const Type *T) {
  const Type *Element = T->getScalarType();
  return KGPU::isOddInteger(Element) ||
         (Element->isIntegerTy() && Element->getIntegerBitWidth() > 64);
}

/// Arguments end below the fourth register, and a function needs some for
/// itself. Results start in the second one.
static bool isCallable(const Function &F, unsigned Registers) {
  constexpr unsigned Least = 6, BelowResults = 2;
  if (Registers < Least)
    return false;
  Type *Result = F.getReturnType();
  if (hasOddWidth(Result) || any_of(F.args(), [](const Argument &A) {
        return hasOddWidth(A.getType());
      }))
    return false;
  if (Result->isVoidTy())
    return true;
  const DataLayout &Layout = F.getParent()->getDataLayout();
  unsigned Words = 0;
  for (const KGPU::Member &M : KGPU::getMembers(Result))
    Words += KGPU::countWords(Layout, M.T);
  return Words <= KGPU::MostResultWords &&
         Layout.getTypeAllocSize(Result) <= 16 * (Registers - BelowResults);
}

/// The inputs and outputs of a shader.
static SmallPtrSet<const Value *, 16> findStageGlobals(const Module &M) {
  SmallPtrSet<const Value *, 16> Found;
  for (const char *Name : {"kgpu.symbols.input", "kgpu.symbols.output"})
    if (const NamedMDNode *Symbols = M.getNamedMetadata(Name))
      for (const MDNode *Symbol : Symbols->operands())
        Found.insert(mdconst::dyn_extract_or_null<GlobalVariable>(
            Symbol->getOperand(0)));
  Found.erase(nullptr);
  return Found;
}

/// What tells lanes their numbers. Where the hardware doesn't know them,
/// vertices and pixels count themselves while all are together: in the entry
/// function.
static void addLaneNumbers(const Module &M,
                           SmallPtrSetImpl<const Value *> &Globals) {
  if (getTargetFeatureFlag(KF_HAS_FIBER_ID) || ProgramKind(M).isCompute())
    return;
  for (const Function &F : M)
    switch (KGPU::getIntrinsicID(F)) {
    case Intrinsic::kgpu_get_fiber_id:
    case Intrinsic::kgpu_subgroup_fquadbroadcast:
    case Intrinsic::kgpu_subgroup_fquadshuffle:
    case Intrinsic::kgpu_subgroup_iquadbroadcast:
    case Intrinsic::kgpu_subgroup_iquadshuffle:
      Globals.insert(&F);
      break;
    default:
      break;
    }
}

static bool usesAny(const Function &F,
                    const SmallPtrSetImpl<const Value *> &Globals) {
  return !Globals.empty() && any_of(instructions(F), [&](const Instruction &I) {
    return any_of(I.operands(), [&](const Use &U) {
      return Globals.contains(U->stripPointerCasts());
    });
  });
}

/// Adds the functions that use \p Globals, or call one that does.
static void addUsers(const Module &M, SmallPtrSetImpl<const Value *> &Globals) {
  for (size_t Before = 0; Before != Globals.size();) {
    Before = Globals.size();
    for (const Function &F : M)
      if (!KGPU::isEntryFunction(F) && usesAny(F, Globals))
        Globals.insert(&F);
  }
}

bool MarkUncallableFunctions::runOnModule(Module &M) {
  // Their registers are those of the entry function.
  auto StageGlobals = findStageGlobals(M);
  addLaneNumbers(M, StageGlobals);
  addUsers(M, StageGlobals);
  bool Changed = false;
  for (Function &F : M) {
    if (F.isDeclaration() || KGPU::isEntryFunction(F) ||
        (isCallable(F, Registers) && !StageGlobals.contains(&F)))
      continue;
    KGPU::forceInlining(F);
    Changed = true;
  }
  return Changed;
}
