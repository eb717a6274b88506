//===- RedefinedRegisters.h - Registers that code writes again --*- C++ -*-===//
//
// Machine code in SSA form has one definition for each register. What writes a
// register once more names it as a use, until the allocators ask.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_REGALLOC_REDEFINEDREGISTERS_H
#define KCLC_CODEGEN_REGALLOC_REDEFINEDREGISTERS_H

#include "llvm/ADT/SetVector.h"
#include "llvm/CodeGen/Register.h"

namespace llvm {
class MachineFunction;
class MachineRegisterInfo;

namespace KGPU {

/// Makes a definition of each such write. Returns the registers written; their
/// intervals are to be computed anew.
SmallSetVector<Register, 4> defineWrittenRegisters(MachineFunction &MF);

/// Whether one lane writes \p Reg for others, which go on with what it wrote.
/// It cannot go to memory: there each lane has a place of its own.
bool isSharedByLanes(Register Reg, const MachineRegisterInfo &MRI);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_REGALLOC_REDEFINEDREGISTERS_H
