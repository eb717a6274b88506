//===- LocalMemoryRoom.cpp - What variables leave of local memory ---------===//

#include "Analysis/LocalMemoryRoom.h"
#include "Chip/KernelLimits.h"
#include "IR/AddressSpaces.h"
#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "IR/KernelQueries.h"
#include "llvm/ADT/SmallPtrSet.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/Module.h"

using namespace llvm;

using Users = SmallPtrSet<const Value *, 16>;

/// Adds all that lead to \p V: functions, those that call them, and constants.
static void addUsers(const Value &V, Users &Found) {
  for (const User *U : V.users()) {
    const auto *I = dyn_cast<Instruction>(U);
    const Value *Next = I ? I->getFunction() : static_cast<const Value *>(U);
    if (Found.insert(Next).second)
      addUsers(*Next, Found);
  }
}

/// What \p V takes of local memory: a variable there, or a function that gets
/// one when all others are known.
static uint64_t getLocalBytes(const GlobalValue &V) {
  // No access needs more.
  const Align Least(16);
  if (const auto *Variable = dyn_cast<GlobalVariable>(&V)) {
    const DataLayout &DL = V.getParent()->getDataLayout();
    return V.getAddressSpace() == LOCAL_ADDR_SPACE
               ? alignTo(DL.getTypeAllocSize(V.getValueType()),
                         std::max(Least, Variable->getPointerAlignment(DL)))
               : 0;
  }
  const auto *F = dyn_cast<Function>(&V);
  switch (F ? KGPU::getIntrinsicID(*F) : 0) {
  case Intrinsic::kgpu_internal_alloc_lm:
    return GroupExchangeBytes;
  case Intrinsic::kgpu_sp_atomic_lock_ptr:
  case Intrinsic::kgpu_sp_ex_lock_ptr:
    return Least.value();
  default:
    return 0;
  }
}

bool KGPU::fitsIntoLocalMemory(const GlobalVariable &Variable,
                               const Function &User) {
  SmallVector<std::pair<const GlobalValue *, uint64_t>, 8> Others;
  const uint64_t Own = getLocalBytes(Variable);
  uint64_t All = Own;
  for (const GlobalValue &V : Variable.getParent()->global_values())
    if (const uint64_t Bytes = &V != &Variable ? getLocalBytes(V) : 0) {
      Others.push_back({&V, Bytes});
      All += Bytes;
    }
  if (All <= GrantedLocalMemory)
    return true;
  Users Runners;
  Runners.insert(&User);
  addUsers(User, Runners);
  DenseMap<const Value *, uint64_t> Taken;
  for (const auto &[V, Bytes] : Others) {
    Users Takers;
    addUsers(*V, Takers);
    for (const Value *Taker : Takers)
      Taken[Taker] += Bytes;
  }
  return all_of(Runners, [&](const Value *V) {
    const auto *F = dyn_cast<Function>(V);
    return !F || !isEntryFunction(*F) || Taken[F] + Own <= GrantedLocalMemory;
  });
}
