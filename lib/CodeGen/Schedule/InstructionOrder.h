//===- InstructionOrder.h - Whether instructions can be moved or swapped --===//
//
// Queries for passes that move, replace or insert instructions, mostly after
// register allocation. An instruction may access more registers than its
// operands: half registers can share the storage of a full register, relative
// addressing can access any register, and frame indexes use registers for the
// address.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_SCHEDULE_INSTRUCTIONORDER_H
#define KCLC_CODEGEN_SCHEDULE_INSTRUCTIONORDER_H

#include "llvm/ADT/Optional.h"
#include "llvm/ADT/SmallVector.h"
#include "llvm/MC/MCRegister.h"

namespace llvm {
class MachineBasicBlock;
class MachineFunction;
class MachineInstr;

namespace KGPU {
enum class RegisterAccess { Any, Write };

/// Whether \p MI may access \p Reg, or a register that shares storage with it.
bool mayAccess(const MachineInstr &MI, MCRegister Reg,
               RegisterAccess Kind = RegisterAccess::Any);
/// The registers that \p MI may write, without those that share storage with
/// them. Returns None if that is unknown.
Optional<SmallVector<MCRegister, 4>>
getWrittenRegisters(const MachineInstr &MI);
/// Whether two adjacent instructions can be swapped: neither writes a register
/// that the other one accesses, and they have no memory dependence.
bool canSwap(const MachineInstr &A, const MachineInstr &B);

struct RegisterWriter {
  MachineInstr *MI = nullptr;
  unsigned Distance = ~0u; ///< In instructions, to the one of the query.
};
/// The last instruction before \p MI that may write \p Reg. Searches the
/// \p Most previous instructions of the block.
RegisterWriter findWriter(MachineInstr &MI, MCRegister Reg,
                          unsigned Most = ~0u);
/// Whether an instruction between \p First and \p Last may access \p Reg.
/// \p First has to precede \p Last in the same block.
bool isAccessedBetween(const MachineInstr &First, const MachineInstr &Last,
                       MCRegister Reg);
/// The first instruction after \p MI in its block that may access \p Reg, or
/// null.
MachineInstr *findNextAccess(MachineInstr &MI, MCRegister Reg);
/// Whether \p Reg may be live after \p MI.
bool isLiveAfter(MachineInstr &MI, MCRegister Reg);

/// Whether \p MI is an arithmetic instruction or a move with one result and no
/// side effects, which depends on nothing but its operands. Also works before
/// register allocation.
bool isPureArithmetic(const MachineInstr &MI);
/// Whether \p MI can be speculated after register allocation: it is pure
/// arithmetic that uses per-lane registers and constants, and only defines
/// per-lane registers.
bool isSpeculatableAfterRA(const MachineInstr &MI);
/// Whether the effect of \p MI depends on which lanes execute it together.
bool dependsOnActiveLanes(const MachineInstr &MI);
/// Whether \p MI writes a register that all lanes of the wave share. Such
/// writes on one side of a divergent branch are visible on the other side.
bool definesSharedRegister(const MachineInstr &MI);
/// Whether the live-in lists of \p MF are complete. They aren't if \p MF writes
/// registers by relative addressing: that counts as a definition of the whole
/// array, but doesn't change all of its registers.
bool hasCompleteLiveIns(const MachineFunction &MF);
/// Whether \p MI defines a register that is live-in to \p Path.
bool clobbersLiveIn(const MachineInstr &MI, const MachineBasicBlock &Path);
} // namespace KGPU

} // namespace llvm

#endif // KCLC_CODEGEN_SCHEDULE_INSTRUCTIONORDER_H
