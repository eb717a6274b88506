//===- UseOrder.h - Sort use lists like the bitcode reader ------*- C++ -*-===//
//
// Passes visit the users of a value in the order of its use list, which depends
// on how the module was created. A program has to get the same code whether its
// module was stored as bitcode and read again before the link, or kept in
// memory.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_DRIVER_USEORDER_H
#define KCLC_DRIVER_USEORDER_H

namespace llvm {
class Module;

/// Sorts the use lists of all values as if \p M had been read from its bitcode.
void orderUses(Module &M);

} // namespace llvm

#endif // KCLC_DRIVER_USEORDER_H
