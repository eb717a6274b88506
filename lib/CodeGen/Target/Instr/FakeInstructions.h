//===- FakeInstructions.h - Notes in machine code ---------------*- C++ -*-===//
//
// Instructions without a machine word that tell the allocators something about
// their registers.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_TARGET_INSTR_FAKEINSTRUCTIONS_H
#define KCLC_CODEGEN_TARGET_INSTR_FAKEINSTRUCTIONS_H

#include "CodeGen/Target/Instr/InstrKind.h"

namespace llvm {
namespace KGPU {

/// Defines registers that hold their values when the program starts.
inline bool isFakeMove(InstrKind K) {
  return K.is(IFAKEMOVri, IFAKEMOV2ri, IFAKEMOV3ri, IFAKEMOV4ri);
}

/// Reads registers to keep them alive or side by side.
inline bool isRegisterWish(InstrKind K) {
  return K.is(COMBINEVEC2, COMBINEVEC3, COMBINEVEC4, EXTENDREGUSE,
              EXTENDREGUSE2, EXTENDREGUSE3, EXTENDREGUSE4);
}

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_TARGET_INSTR_FAKEINSTRUCTIONS_H
