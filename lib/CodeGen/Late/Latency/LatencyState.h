//===- LatencyState.h - Track pending register accesses ---------*- C++ -*-===//
//
// The data-flow state of LatencyHandler.cpp, which inserts the waits that the
// hardware doesn't: the reads and writes of registers that may still be pending
// at a program point.
//
// Time is a virtual clock that restarts in every block. It starts above 0, so
// that accesses in earlier blocks can have smaller times.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_LATE_LATENCY_LATENCYSTATE_H
#define KCLC_CODEGEN_LATE_LATENCY_LATENCYSTATE_H

#include "CodeGen/Late/Latency/LatencyInstr.h"
#include "llvm/ADT/BitVector.h"

namespace llvm {
class KGPUTargetMachine;

namespace KGPU {

/// An access to a register that may be pending.
struct LatencyHandlerRegDep {
  uint32_t Slot;  ///< Of the instruction; 0 if it is in an earlier block.
  uint32_t Cycle; ///< When the access takes effect.
  LatencyDepType Type;
  /// The longest wait that a later access may need.
  LatencyDepRequirements MaxWait;
  /// The sync flags that instructions after the access have waited for.
  uint8_t Syncs = LatencyDepRequirements::NoSync;
  /// Whether diverged lanes have reconverged since. Some chips then need more
  /// cycles between a write and a multiply-add.
  bool Joined = false;
  /// Halves of the register that have been redefined through overlapping
  /// registers.
  uint8_t Rewritten = 0;

  bool operator==(const LatencyHandlerRegDep &D) const {
    return Slot == D.Slot && Cycle == D.Cycle && Type == D.Type &&
           Syncs == D.Syncs && Joined == D.Joined && Rewritten == D.Rewritten;
  }
};

using LatencyHandlerRegDeps = SmallVector<LatencyHandlerRegDep, 3>;

/// The state at the start or end of a block.
struct LatencyHandlerBlockState {
  /// Pending accesses by register, sorted by its number. Sparse, since a
  /// function may have thousands of blocks, most of them with few pending
  /// accesses.
  std::vector<std::pair<unsigned, LatencyHandlerRegDeps>> Regs;
  /// Constant registers with a pending write, by the sync flag that waits for
  /// it. Usually empty: only preambles and copies of rows (ConstantCopies.h)
  /// write them.
  BitVector ConstRegShortSyncs, ConstRegLongSyncs;
  /// Whether writes of constant registers are illegal from now on.
  bool IsConstRamLocked = false;

  /// Returns whether that changes the state.
  bool merge(const LatencyHandlerBlockState &From);
  bool operator==(const LatencyHandlerBlockState &Other) const;
};

class LatencyHandlerState {
public:
  explicit LatencyHandlerState(const KGPUTargetMachine &TM);

  /// If \p HasKnownPreds, only the accesses in \p Start can be pending.
  void startBlock(const LatencyHandlerBlockState &Start, bool HasKnownPreds);
  /// Ends the block and returns the state for its successors.
  LatencyHandlerBlockState finishBlock();

  void startInstr() { Slot += 2; }
  /// Later events are between this instruction and the next one.
  void finishInstr() { ++Slot; }
  void advance(unsigned Cycles) { Clock += Cycles; }
  void recordSyncs(uint8_t Syncs);
  void recordJoinPoint() { LastJoin = Slot; }

  /// Continues after a call. The callee has waited for both sync flags.
  void returnFrom(LatencyHandlerBlockState Callee);

  /// Returns the wait that \p Access needs. Its sync flags count as set.
  LatencyDepRequirements check(const LatencyAccess &Access);
  /// Records \p Access of an instruction that has taken \p Cycles, by which the
  /// clock has already advanced.
  void record(const LatencyAccess &Access, unsigned Cycles);

private:
  ArrayRef<KGPURegisterInfo::RegAlias> getAliases(MCRegister Reg) const;
  bool hasDeps(MCRegister Reg) const;
  LatencyHandlerRegDeps &getDeps(MCRegister Reg);
  /// Returns the wait for a write of \p Reg on an unknown path to the block.
  LatencyDepRequirements getUnknown(MCRegister Reg) const;

  uint8_t getSyncs(const LatencyHandlerRegDep &D) const;
  bool hasJoined(const LatencyHandlerRegDep &D) const {
    return D.Joined || D.Slot < LastJoin;
  }
  /// Whether \p D is still pending in \p Cycles from now.
  bool isPending(const LatencyHandlerRegDep &D, unsigned Cycles = 0) const;

  LatencyDepRequirements checkConst(const LatencyAccess &Access);
  LatencyDepRequirements checkAgainst(MCRegister PredReg, uint8_t AliasMask,
                                      const LatencyAccess &Access);
  void recordConst(const LatencyAccess &Access);
  void clearDeps(MCRegister Reg);
  void canonicalize(LatencyHandlerRegDeps &Deps);

  const KGPUTargetMachine &TM;
  const bool IsKernelModule;
  /// The state of constant registers. That of the others is in Regs.
  LatencyHandlerBlockState Flow;
  struct Register {
    LatencyHandlerRegDeps Deps;
    bool IsMentioned = false;
  };
  /// By number, without the constant registers, which are last. Registers that
  /// aren't mentioned in the block yet have no dependencies, unless those on
  /// predecessors are unknown.
  std::vector<Register> Regs;
  std::vector<MCPhysReg> Mentioned;
  /// Whether only accesses in the predecessors can be pending.
  bool HasKnownPreds = true;
  uint32_t Slot = 0;
  uint32_t Clock = 0;
  /// The slots of the last sync flags and join point; 0 if the block has none.
  uint32_t LastShortSync = 0, LastLongSync = 0, LastJoin = 0;
};

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_LATE_LATENCY_LATENCYSTATE_H
