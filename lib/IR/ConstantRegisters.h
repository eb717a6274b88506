//===- ConstantRegisters.h - Room for constants in a module -----*- C++ -*-===//
//
// Constants and uniform values live in constant registers, which the producer
// of the module and several passes share out among themselves.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_IR_CONSTANTREGISTERS_H
#define KCLC_IR_CONSTANTREGISTERS_H

namespace llvm {
class Module;

namespace KGPU {

/// How many scalar constant registers from the first on are taken: by the
/// module's own setting, or else by the constants that have a place already.
unsigned getReservedConstRegInScalar(const Module &M, bool UseSetting);

/// How many groups of four registers constants may fill. Kernels have no such
/// limit, and asking for it is an internal error.
unsigned getConstRegLimitInVec4(const Module &M);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_IR_CONSTANTREGISTERS_H
