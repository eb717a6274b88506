//===- ConstantRamMode.h - Fast memory for constants ------------*- C++ -*-===//
//
// The chip keeps the constants of a program in the same fast memory as local
// variables. A mode from 0 to 3 says how much of it they take; the named
// metadata "kgpu.use.constant_ram_mode" may force one.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_IR_METADATA_CONSTANTRAMMODE_H
#define KCLC_IR_METADATA_CONSTANTRAMMODE_H

#include "llvm/ADT/Optional.h"

namespace llvm {
class Module;

namespace KGPU {

Optional<unsigned> getForcedConstantRamMode(const Module &M);

/// Bytes that constants of \p M may take from local variables.
unsigned getConstantRamReserve(const Module &M);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_IR_METADATA_CONSTANTRAMMODE_H
