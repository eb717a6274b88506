//===- NullPointers.cpp - Casts to memory where the object is not ---------===//
//
// A program asks by to_local(p) != 0 whether a pointer leads to local memory.
// LLVM looks through casts for the object behind a pointer, and an object's
// address is never null; but that of a private variable, cast to local memory,
// is.
//
//===----------------------------------------------------------------------===//

#include "IR/AddressSpaces.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/Instructions.h"

using namespace llvm;

#define STRIP_CASTS(PREFIX) PREFIX##_ZNK4llvm5Value17stripPointerCastsEv
#define VISIT_VARIABLE(PREFIX)                                                 \
  PREFIX##_ZN4llvm16InstCombinerImpl14visitAllocSiteERNS_11InstructionE

extern "C" const Value *STRIP_CASTS(__real_)(const Value *Pointer);
extern "C" Instruction *VISIT_VARIABLE(__real_)(void *Combiner,
                                                Instruction &Variable);

static unsigned getSpace(const Value &V) {
  const auto *Type = dyn_cast<PointerType>(V.getType());
  return Type ? Type->getAddressSpace() : PRIVATE_ADDR_SPACE;
}

/// Stops at a cast that may give null.
extern "C" const Value *STRIP_CASTS(__wrap_)(const Value *Pointer) {
  const Value *Object = STRIP_CASTS(__real_)(Pointer);
  const unsigned Space = getSpace(*Pointer);
  return Space == getSpace(*Object) || Space == GENERIC_ADDR_SPACE ? Object
                                                                   : Pointer;
}

/// The addresses of \p Variable in memory where it can't be. None if somebody
/// loads it: instruction combining comes back to a variable whenever it loses
/// one of what may be thousands of users.
static SmallVector<Instruction *, 8>
findForeignAddresses(AllocaInst &Variable) {
  SmallVector<Instruction *, 8> Pointers = {&Variable}, Foreign;
  while (!Pointers.empty())
    for (User *U : Pointers.pop_back_val()->users()) {
      if (isa<LoadInst>(U))
        return {};
      auto *Pointer = dyn_cast<Instruction>(U);
      if (!Pointer ||
          !isa<AddrSpaceCastInst, BitCastInst, GetElementPtrInst>(Pointer))
        continue;
      const unsigned Space = getSpace(*Pointer);
      const bool IsAtHome =
          Space == PRIVATE_ADDR_SPACE || Space == GENERIC_ADDR_SPACE;
      (IsAtHome ? Pointers : Foreign).push_back(Pointer);
    }
  return Foreign;
}

/// Instruction combining decides about all compares with a variable that
/// nothing else uses. Before that, its addresses in other memory become null.
extern "C" Instruction *VISIT_VARIABLE(__wrap_)(void *Combiner,
                                                Instruction &Variable) {
  if (auto *Alloca = dyn_cast<AllocaInst>(&Variable))
    for (Instruction *Address : findForeignAddresses(*Alloca))
      Address->replaceAllUsesWith(Constant::getNullValue(Address->getType()));
  return VISIT_VARIABLE(__real_)(Combiner, Variable);
}
