//===- InlineCalls.cpp - Mark functions that have to be inlined -----------===//
//
// Calls pass arguments and results by a calling convention. A function has to
// be inlined instead if that is impossible:
//
// - The program can use fewer registers than the convention needs, for example
//   because of a large work-group.
// - The result is too large, or an integer has a width that the convention
//   doesn't support.
// - It uses inputs or outputs of a shader, for which only the entry function
//   has registers.
// - It lets the wave continue with the next stage, which ends the shader.
// - It needs the ID of its lane, and only the entry function can compute that.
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
                "Mark functions that have to be inlined", false, false)

ModulePass *llvm::createMarkUncallableFunctionsPass(unsigned Registers) {
  return new MarkUncallableFunctions(Registers);
}

/// Whether \p T has integers for which the calling convention has no registers.
static bool hasUnsupportedWidth(const Type *T) {
  const Type *Element = T->getScalarType();
  return KGPU::needsPromotion(Element) ||
         (Element->isIntegerTy() && Element->getIntegerBitWidth() > 64);
}

/// Whether the calling convention supports \p F with \p Registers vec4
/// registers. Arguments may use up to r5, and results start in r1.
static bool isCallable(const Function &F, unsigned Registers) {
  constexpr unsigned MinRegisters = 6, BelowResults = 2;
  if (Registers < MinRegisters)
    return false;
  Type *Result = F.getReturnType();
  if (hasUnsupportedWidth(Result) || any_of(F.args(), [](const Argument &A) {
        return hasUnsupportedWidth(A.getType());
      }))
    return false;
  if (Result->isVoidTy())
    return true;
  const DataLayout &Layout = F.getParent()->getDataLayout();
  unsigned Words = 0;
  for (const KGPU::Member &M : KGPU::getMembers(Result))
    Words += KGPU::countWords(Layout, M.T);
  return Words <= KGPU::MaxReturnWords &&
         Layout.getTypeAllocSize(Result) <= 16 * (Registers - BelowResults);
}

/// Finds the inputs and outputs of a shader.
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

/// Adds the intrinsics that need the ID of their lane. On chips without such an
/// ID, vertex and pixel shaders count their lanes before these diverge: in the
/// entry function.
static void addLaneIDUses(const Module &M,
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

/// Adds the intrinsics that access the random seed, which is an output, and
/// those by which a wave continues with the next stage.
static void addOutputIntrinsics(const Module &M,
                                SmallPtrSetImpl<const Value *> &Globals) {
  for (const Function &F : M)
    switch (KGPU::getIntrinsicID(F)) {
    case Intrinsic::rs_get_local_rand_seed:
    case Intrinsic::rs_set_local_rand_seed:
    case Intrinsic::kgpu_chmask:
    case Intrinsic::kgpu_chsh:
      Globals.insert(&F);
      break;
    default:
      break;
    }
}

/// Adds the functions that use \p Globals, directly or in functions that they
/// call.
static void addUsers(const Module &M, SmallPtrSetImpl<const Value *> &Globals) {
  for (size_t Before = 0; Before != Globals.size();) {
    Before = Globals.size();
    for (const Function &F : M)
      if (!KGPU::isEntryFunction(F) && usesAny(F, Globals))
        Globals.insert(&F);
  }
}

bool MarkUncallableFunctions::runOnModule(Module &M) {
  // Only the entry function has registers for inputs and outputs.
  auto StageGlobals = findStageGlobals(M);
  addLaneIDUses(M, StageGlobals);
  addOutputIntrinsics(M, StageGlobals);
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
