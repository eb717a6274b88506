//===- LocalMemoryFit.cpp - Whether a variable fits into local memory -----===//

#include "Analysis/LocalMemoryFit.h"
#include "Chip/KernelLimits.h"
#include "IR/AddressSpaces.h"
#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "IR/KernelQueries.h"
#include "llvm/ADT/SmallPtrSet.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/Module.h"

using namespace llvm;

using Users = SmallPtrSet<const Value *, 16>;

/// Adds the transitive users of \p V: constants, functions and their callers.
static void addUsers(const Value &V, Users &Found) {
  for (const User *U : V.users()) {
    const auto *I = dyn_cast<Instruction>(U);
    const Value *Next = I ? I->getFunction() : static_cast<const Value *>(U);
    if (Found.insert(Next).second)
      addUsers(*Next, Found);
  }
}

/// The bytes of local memory that \p V needs: a variable there, or an intrinsic
/// for which a later pass allocates memory.
static uint64_t getLocalBytes(const GlobalValue &V) {
  // The largest alignment that any access needs.
  const Align MinAlign(16);
  if (const auto *Variable = dyn_cast<GlobalVariable>(&V)) {
    const DataLayout &DL = V.getParent()->getDataLayout();
    return V.getAddressSpace() == LOCAL_ADDR_SPACE
               ? alignTo(DL.getTypeAllocSize(V.getValueType()),
                         std::max(MinAlign, Variable->getPointerAlignment(DL)))
               : 0;
  }
  const auto *F = dyn_cast<Function>(&V);
  switch (F ? KGPU::getIntrinsicID(*F) : 0) {
  case Intrinsic::kgpu_internal_alloc_lm:
    return GroupExchangeBytes;
  case Intrinsic::kgpu_sp_atomic_lock_ptr:
  case Intrinsic::kgpu_sp_ex_lock_ptr:
    return MinAlign.value();
  default:
    return 0;
  }
}

bool KGPU::fitsIntoLocalMemory(const GlobalVariable &Variable,
                               const Function &User) {
  SmallVector<std::pair<const GlobalValue *, uint64_t>, 8> OtherGlobals;
  const uint64_t VariableBytes = getLocalBytes(Variable);
  uint64_t All = VariableBytes;
  for (const GlobalValue &V : Variable.getParent()->global_values())
    if (const uint64_t Bytes = &V != &Variable ? getLocalBytes(V) : 0) {
      OtherGlobals.push_back({&V, Bytes});
      All += Bytes;
    }
  if (All <= GrantedLocalMemory)
    return true;
  Users Callers;
  Callers.insert(&User);
  addUsers(User, Callers);
  DenseMap<const Value *, uint64_t> OtherBytes;
  for (const auto &[V, Bytes] : OtherGlobals) {
    Users GlobalUsers;
    addUsers(*V, GlobalUsers);
    for (const Value *GlobalUser : GlobalUsers)
      OtherBytes[GlobalUser] += Bytes;
  }
  return all_of(Callers, [&](const Value *V) {
    const auto *F = dyn_cast<Function>(V);
    return !F || !isEntryFunction(*F) ||
           OtherBytes[F] + VariableBytes <= GrantedLocalMemory;
  });
}
