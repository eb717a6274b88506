//===- NullPointers.cpp - Fold casts to the wrong address space to null ---===//
//
// A program tests with to_local(p) != 0 whether a pointer is to local memory.
// LLVM looks through casts for the underlying object, whose address is never
// null; but the address of a private variable, cast to the local address space,
// is null.
//
//===----------------------------------------------------------------------===//

#include "IR/AddressSpaces.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/Instructions.h"

using namespace llvm;

#define STRIP_CASTS(PREFIX) PREFIX##_ZNK4llvm5Value17stripPointerCastsEv
#define VISIT_ALLOC_SITE(PREFIX)                                               \
  PREFIX##_ZN4llvm16InstCombinerImpl14visitAllocSiteERNS_11InstructionE

extern "C" const Value *STRIP_CASTS(__real_)(const Value *Pointer);
extern "C" Instruction *VISIT_ALLOC_SITE(__real_)(void *Combiner,
                                                  Instruction &Variable);

static unsigned getSpace(const Value &V) {
  const auto *Type = dyn_cast<PointerType>(V.getType());
  return Type ? Type->getAddressSpace() : PRIVATE_ADDR_SPACE;
}

/// Stops at a cast whose result may be null.
extern "C" const Value *STRIP_CASTS(__wrap_)(const Value *Pointer) {
  const Value *Object = STRIP_CASTS(__real_)(Pointer);
  const unsigned Space = getSpace(*Pointer);
  return Space == getSpace(*Object) || Space == GENERIC_ADDR_SPACE ? Object
                                                                   : Pointer;
}

/// Returns the casts of \p Variable to address spaces where it can't be.
/// Returns none if the variable is loaded: InstCombine visits an alloca
/// whenever it loses a use, and there may be thousands.
static SmallVector<Instruction *, 8> findWrongCasts(AllocaInst &Variable) {
  SmallVector<Instruction *, 8> Pointers = {&Variable}, WrongCasts;
  while (!Pointers.empty())
    for (User *U : Pointers.pop_back_val()->users()) {
      if (isa<LoadInst>(U))
        return {};
      auto *Pointer = dyn_cast<Instruction>(U);
      if (!Pointer ||
          !isa<AddrSpaceCastInst, BitCastInst, GetElementPtrInst>(Pointer))
        continue;
      const unsigned Space = getSpace(*Pointer);
      const bool IsValid =
          Space == PRIVATE_ADDR_SPACE || Space == GENERIC_ADDR_SPACE;
      (IsValid ? Pointers : WrongCasts).push_back(Pointer);
    }
  return WrongCasts;
}

/// InstCombine folds all comparisons of an alloca that has no other uses, so
/// that its wrong casts have to be null before.
extern "C" Instruction *VISIT_ALLOC_SITE(__wrap_)(void *Combiner,
                                                  Instruction &Variable) {
  if (auto *Alloca = dyn_cast<AllocaInst>(&Variable))
    for (Instruction *Address : findWrongCasts(*Alloca))
      Address->replaceAllUsesWith(Constant::getNullValue(Address->getType()));
  return VISIT_ALLOC_SITE(__real_)(Combiner, Variable);
}
