//===- CombinedInstructions.cpp - What instruction combining leaves out ---===//
//
// Instruction combining makes a list of all instructions before it looks at the
// first. It leaves out those that are only for the debugger, and here also
// those that it has seen before. The linker sends two of its questions here:
// what is only for the debugger, and, for each instruction on the list before
// all else, who its only user is.
//
//===----------------------------------------------------------------------===//

#include "Transforms/Scalar/CombineChanges.h"
#include "llvm/IR/Instruction.h"

using namespace llvm;

#define IS_FOR_DEBUGGER(PREFIX)                                                \
  PREFIX##_ZNK4llvm11Instruction19isDebugOrPseudoInstEv
#define GET_ONLY_USER(PREFIX) PREFIX##_ZN4llvm5Value24getUniqueUndroppableUserEv

extern "C" bool IS_FOR_DEBUGGER(__real_)(const Instruction *I);
extern "C" User *GET_ONLY_USER(__real_)(Value *V);

extern "C" bool IS_FOR_DEBUGGER(__wrap_)(const Instruction *I) {
  return IS_FOR_DEBUGGER(__real_)(I) ||
         CombinedInstructions::of(*I).mayLeaveOut(*I);
}

extern "C" User *GET_ONLY_USER(__wrap_)(Value *V) {
  if (const auto *I = dyn_cast<Instruction>(V))
    CombinedInstructions::of(*I).endList();
  return GET_ONLY_USER(__real_)(V);
}
