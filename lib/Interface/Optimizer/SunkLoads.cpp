//===- SunkLoads.cpp - Keep loads out of branches until if-conversion -----===//
//
// InstCombine sinks a load into the branch that needs it. Then the branch can't
// become a select, since a lane that skips it may have an address out of
// bounds, and a loop with branches waits for the loads of each iteration:
//
//   float v = in[i], w = in[i + 64];               float v = in[i];
//   if (v > 3)                              =>     if (v > 3)
//     s += w;                                        s += in[i + 64];
//
// This file keeps InstCombine from sinking loads from buffers in functions with
// the mark KeepsLoads, which SpeculateArms removes. The next InstCombine sinks
// the loads of the branches that remain.
//
// Without this, a sum of values that another buffer selects takes twice as
// long.
//
//===----------------------------------------------------------------------===//

#include "IR/AddressSpaces.h"
#include "IR/Metadata/Marks.h"
#include "llvm/IR/Function.h"
#include "llvm/IR/Instructions.h"

using namespace llvm;

// InstCombine only sinks instructions with a unique user.
#define GET_UNIQUE_USER(PREFIX)                                                \
  PREFIX##_ZN4llvm5Value24getUniqueUndroppableUserEv

extern "C" User *GET_UNIQUE_USER(__real_)(Value *V);

static bool isBufferLoad(const Value &V) {
  const auto *Load = dyn_cast<LoadInst>(&V);
  return Load && (Load->getPointerAddressSpace() == GLOBAL_ADDR_SPACE ||
                  Load->getPointerAddressSpace() == CONSTANT_ADDR_SPACE);
}

extern "C" User *GET_UNIQUE_USER(__wrap_)(Value *V) {
  return isBufferLoad(*V) && cast<LoadInst>(V)->getFunction()->hasFnAttribute(
                                 KGPU::Mark::KeepsLoads)
             ? nullptr
             : GET_UNIQUE_USER(__real_)(V);
}
