//===- BuiltinLocalMemory.cpp - Declare local memory of built-in functions ===//
//
// Locks, and the exchange of values within a work-group, use local memory that
// no source declares. This pass declares the variables that a program needs.
// They have no initialiser; LocalAddrAlloc assigns their addresses.
//
//===----------------------------------------------------------------------===//

#include "Chip/KernelLimits.h"
#include "CodeGen/Prepare/PreparePasses.h"
#include "IR/AddressSpaces.h"
#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "Passes.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/Module.h"
#include "llvm/Pass.h"

using namespace llvm;

namespace {
class BuiltinLocalMemory : public ModulePass {
public:
  static char ID;
  BuiltinLocalMemory() : ModulePass(ID) {}
  bool runOnModule(Module &M) override;
};
} // namespace

char BuiltinLocalMemory::ID;
INITIALIZE_PASS(BuiltinLocalMemory, "kgpu-builtin-local-memory",
                "Declare local memory of built-in functions", false, false)

ModulePass *llvm::createBuiltinLocalMemoryPass() {
  return new BuiltinLocalMemory;
}

/// Returns false if the module has the variable already.
static bool declare(Module &M, StringRef Name, Type *Ty, bool IsConstant) {
  if (M.getGlobalVariable(Name, /*AllowInternal=*/true))
    return false;
  new GlobalVariable(M, Ty, IsConstant, GlobalValue::ExternalLinkage, nullptr,
                     Name, nullptr, GlobalValue::NotThreadLocal,
                     LOCAL_ADDR_SPACE);
  return true;
}

/// Instruction selection finds the variables of locks by their names.
static bool declareLock(Module &M, unsigned Intrinsic, StringRef Name) {
  return KGPU::isIntrinsicCalled(M, Intrinsic) &&
         declare(M, Name, Type::getInt32Ty(M.getContext()),
                 /*IsConstant=*/true);
}

/// Declares the array through which the work-items of a group exchange values
/// of up to 64 bits.
static bool declareExchangeArray(Module &M) {
  if (!KGPU::isIntrinsicCalled(M, Intrinsic::kgpu_internal_alloc_lm))
    return false;
  constexpr const char *Name = "_CL_extra_lm_var";
  Type *Value = Type::getInt64Ty(M.getContext());
  declare(M, Name, ArrayType::get(Value, GroupExchangeBytes / sizeof(int64_t)),
          /*IsConstant=*/false);
  for (Function &F : M) {
    if (KGPU::getIntrinsicID(F) != Intrinsic::kgpu_internal_alloc_lm)
      continue;
    for (User *U : make_early_inc_range(F.users())) {
      U->replaceAllUsesWith(
          ConstantExpr::getPointerCast(M.getNamedGlobal(Name), U->getType()));
      cast<Instruction>(U)->eraseFromParent();
    }
  }
  return true;
}

bool BuiltinLocalMemory::runOnModule(Module &M) {
  bool Changed =
      declareLock(M, Intrinsic::kgpu_sp_ex_lock_ptr, "_CL_sp_ex_lock_ptr");
  Changed |= declareLock(M, Intrinsic::kgpu_sp_atomic_lock_ptr,
                         "_CL_sp_atomic_lock_ptr");
  return declareExchangeArray(M) | Changed;
}
