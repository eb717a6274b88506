//===- UseOrder.h - One order of uses for one program -----------*- C++ -*-===//
//
// Passes look at the users of a value in the order of its list, which depends
// on how the module came to be. A program has to give the same code whether it
// was stored in between or not.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_DRIVER_USEORDER_H
#define KCLC_DRIVER_USEORDER_H

namespace llvm {
class Module;

/// Gives the uses of all values the order they would have if \p M had just been
/// read from its bitcode.
void orderUses(Module &M);

} // namespace llvm

#endif // KCLC_DRIVER_USEORDER_H
