//===- InternalRegisters.h - What registers hold from the start -*- C++ -*-===//
//
// The runtime or the hardware puts ids and sizes of the work, the places of
// locks and buffers and the like into registers before a program starts, each
// into the same ones in every program. In IR a global stands for each value.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_TARGET_REGISTERS_INTERNALREGISTERS_H
#define KCLC_CODEGEN_TARGET_REGISTERS_INTERNALREGISTERS_H

#include "llvm/ADT/ArrayRef.h"
#include "llvm/ADT/StringRef.h"
#include "llvm/MC/MCRegister.h"

namespace llvm {
namespace KGPU {

struct InternalRegister {
  enum : uint8_t { Kernels = 1, ComputeShaders = 2, GLEXCompute = 4 };

  StringLiteral Name;
  uint8_t Category;
  uint8_t Components; ///< 0: a pointer to global memory.
  uint8_t Index;      ///< In the category's register class.
  uint8_t Programs;

  MCRegister getFirst() const;
};

ArrayRef<InternalRegister> getInternalRegisters();
/// What the global \p Name stands for in kernels; null for other globals.
const InternalRegister *findKernelRegister(StringRef Name);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_TARGET_REGISTERS_INTERNALREGISTERS_H
