//===- SharedResults.cpp - What thousands of instructions read ------------===//
//
// Whenever it finds a result again, common subexpression elimination asks
// whether the program ends if the first one is poison, and looks at all that
// read it, and those results in turn. Generated programs compute some results
// thousands of times.
//
//===----------------------------------------------------------------------===//

#include "llvm/ADT/STLExtras.h"
#include "llvm/IR/Instruction.h"

using namespace llvm;

#define ENDS_WITH_POISON(PREFIX)                                               \
  PREFIX##_ZN4llvm24programUndefinedIfPoisonEPKNS_11InstructionE

extern "C" bool ENDS_WITH_POISON(__real_)(const Instruction *I);

static bool hasManyUsers(const Value *V) { return V->hasNUsesOrMore(64); }

/// No is always right: the result then promises less about its range.
extern "C" bool ENDS_WITH_POISON(__wrap_)(const Instruction *I) {
  return !hasManyUsers(I) && none_of(I->users(), hasManyUsers) &&
         ENDS_WITH_POISON(__real_)(I);
}
