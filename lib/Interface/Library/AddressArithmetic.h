//===- AddressArithmetic.h - Numbers made from addresses are computed -----===//
//
// The address of a variable is a constant, and LLVM makes constants of all that
// is computed from it: expressions, each with those before it as its parts. A
// hash reads each step twice, and who walks through the parts of such an
// expression, as many do, never ends. So these numbers stay instructions, as
// they are for the address of an argument.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_INTERFACE_LIBRARY_ADDRESSARITHMETIC_H
#define KCLC_INTERFACE_LIBRARY_ADDRESSARITHMETIC_H

#include "IR/Rewrite/AddressNumber.h"

namespace llvm {
namespace KGPU {

/// What a constant folder returns for \p Result: null leaves the instruction.
inline Constant *unlessOfAddress(Constant *Result) {
  return Result && dependsOnAddress(*Result) ? nullptr : Result;
}

} // namespace KGPU
} // namespace llvm

#endif // KCLC_INTERFACE_LIBRARY_ADDRESSARITHMETIC_H
