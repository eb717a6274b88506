//===- FreeRegisters.h - Registers that a path does not need ----*- C++ -*-===//
//
// For passes after allocation that compute something for one path where others
// come by, too.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_LATE_FREEREGISTERS_H
#define KCLC_CODEGEN_LATE_FREEREGISTERS_H

#include "llvm/MC/MCRegister.h"

namespace llvm {
class MachineBasicBlock;
class MachineFunction;
class MachineInstr;

namespace KGPU {
enum class RegisterAccess { Any, Write };

/// Whether \p MI may read or write \p Reg, or what shares storage with it.
/// Calls and reads by an index may reach any register.
bool mayAccess(const MachineInstr &MI, MCRegister Reg,
               RegisterAccess Kind = RegisterAccess::Any);
/// Whether the blocks of \p MF list all that they need. A write into an indexed
/// array ends the life of a register there that it may leave as it is.
bool listsLiveRegisters(const MachineFunction &MF);
/// Whether \p Block, or what follows it, may read what \p Reg has had before.
/// Nobody knows that of reserved registers.
bool isNeededIn(const MachineBasicBlock &Block, MCRegister Reg);
} // namespace KGPU

} // namespace llvm

#endif // KCLC_CODEGEN_LATE_FREEREGISTERS_H
