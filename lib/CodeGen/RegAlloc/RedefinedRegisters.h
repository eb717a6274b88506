//===- RedefinedRegisters.h - Virtual registers with several definitions --===//
//
// WRITE_REG assigns a new value to a virtual register that another instruction
// defines. In SSA form, a register can have only one definition, so WRITE_REG
// has the register as a use. Before register allocation, addRedefinitions()
// adds the missing definitions.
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

/// Adds an implicit definition to each WRITE_REG. Returns the registers
/// written, whose intervals have to be recomputed.
SmallSetVector<Register, 4> addRedefinitions(MachineFunction &MF);

/// Whether one lane writes \p Reg for all others with WRITE_REG. Such a
/// register can't be spilled, since each lane has its own stack.
bool isSharedByLanes(Register Reg, const MachineRegisterInfo &MRI);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_REGALLOC_REDEFINEDREGISTERS_H
