//===- UndefinedArguments.cpp - Allow arguments without a value -----------===//
//
// A function may get a variable that has no value yet, and not use it then:
//
//   int at;
//   if (valid) at = table[i];
//   out[i] = choose(valid, at);
//
// Clang marks all parameters with `noundef`, from which SimplifyCFG concludes
// that `valid` is true. Here, calls don't have this attribute. Functions keep
// it, so that passes may evaluate both operands of && and || in them.
//
//===----------------------------------------------------------------------===//

#include "llvm/IR/InstrTypes.h"

using namespace llvm;

#define HAS_ATTRIBUTE(PREFIX)                                                  \
  PREFIX##_ZNK4llvm8CallBase12paramHasAttrEjNS_9Attribute8AttrKindE

extern "C" bool HAS_ATTRIBUTE(__real_)(const CallBase *Call, unsigned Argument,
                                       Attribute::AttrKind Kind);

extern "C" bool HAS_ATTRIBUTE(__wrap_)(const CallBase *Call, unsigned Argument,
                                       Attribute::AttrKind Kind) {
  return Kind != Attribute::NoUndef &&
         HAS_ATTRIBUTE(__real_)(Call, Argument, Kind);
}
