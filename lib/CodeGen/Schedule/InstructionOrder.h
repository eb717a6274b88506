//===- InstructionOrder.h - Where an instruction may stand ------*- C++ -*-===//
//
// Passes behind register allocation that move, replace or add instructions ask
// here whether anybody would notice. An instruction may access more than its
// operands name: halves share the storage of a full register, an index leads to
// any register, and a slot of the stack costs those that its address takes.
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

/// Whether \p MI may read or write \p Reg, or what shares storage with it.
bool mayAccess(const MachineInstr &MI, MCRegister Reg,
               RegisterAccess Kind = RegisterAccess::Any);
/// The registers that \p MI may write; none if nobody knows which. Others may
/// share storage with them.
Optional<SmallVector<MCRegister, 4>> getWritten(const MachineInstr &MI);
/// Whether \p A and \p B, if they stand side by side, may change places:
/// neither writes a register that the other one accesses, and memory looks the
/// same to both.
bool canSwap(const MachineInstr &A, const MachineInstr &B);

struct RegisterWriter {
  MachineInstr *MI = nullptr;
  unsigned Distance = ~0u; ///< Instructions from it to the reader.
};
/// What may write \p Reg last in front of \p MI, if it is one of the \p Most
/// instructions of the block there.
RegisterWriter findWriter(MachineInstr &MI, MCRegister Reg,
                          unsigned Most = ~0u);
/// Whether something may access \p Reg between \p First and \p Last, which
/// stand in this order in a block.
bool isAccessedBetween(const MachineInstr &First, const MachineInstr &Last,
                       MCRegister Reg);
/// The first instruction behind \p MI in its block that may access \p Reg, or
/// null.
MachineInstr *findNextAccess(MachineInstr &MI, MCRegister Reg);
/// Whether somebody may read behind \p MI what \p Reg has there.
bool isNeededBehind(MachineInstr &MI, MCRegister Reg);

/// Whether \p MI is arithmetic whose only effect is one result, or several of
/// one kind, and whose operands are all that it depends on.
bool isPureArithmetic(const MachineInstr &MI);
/// Whether \p MI computes each lane's results from its own registers, from
/// constants or from nothing, and does nothing else: then lanes that have no
/// use for the results may run it, too.
bool onlyComputesForLanes(const MachineInstr &MI);
/// Whether it matters which lanes run \p MI at the same time.
bool dependsOnActiveLanes(const MachineInstr &MI);
/// Whether \p MI writes a register that the lanes of a wave share. Paths that
/// run after each other then find what the last of them has written.
bool writesShared(const MachineInstr &MI);
/// Whether the blocks of \p MF list all that they need. A write into an indexed
/// array ends the life of a register there that it may leave as it is.
bool listsLiveRegisters(const MachineFunction &MF);
/// Whether \p Path, or what follows it, may read what one of the registers that
/// \p MI writes has had before.
bool overwritesNeeded(const MachineInstr &MI, const MachineBasicBlock &Path);
} // namespace KGPU

} // namespace llvm

#endif // KCLC_CODEGEN_SCHEDULE_INSTRUCTIONORDER_H
