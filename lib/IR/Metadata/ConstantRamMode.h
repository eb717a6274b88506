//===- ConstantRamMode.h - Local memory for constants -----------*- C++ -*-===//
//
// The constants of a program share a fast memory with local variables. A mode
// from 0 to 3 selects how much of it is reserved for constants. The named
// metadata "kgpu.use.constant_ram_mode" can force one.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_IR_METADATA_CONSTANTRAMMODE_H
#define KCLC_IR_METADATA_CONSTANTRAMMODE_H

#include "llvm/ADT/Optional.h"

namespace llvm {
class Module;

namespace KGPU {

/// Returns how the chip divides its fast memory between constants and local
/// memory. That depends on the number of constants in use, unless the module
/// specifies it.
unsigned getConstantRamMode(const Module &M, unsigned NumConstants);

/// The bytes of local memory to reserve for the constants of \p M.
unsigned getConstantRamReserve(const Module &M, unsigned NumConstants);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_IR_METADATA_CONSTANTRAMMODE_H
