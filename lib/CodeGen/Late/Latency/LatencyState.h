//===- LatencyState.h - Accesses that are still under way -------*- C++ -*-===//
//
// What the latency handler knows at one point of a function. Time is a virtual
// clock that starts anew in every block, a little above 0 so that accesses of
// the blocks before have a place in front.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_LATE_LATENCY_LATENCYSTATE_H
#define KCLC_CODEGEN_LATE_LATENCY_LATENCYSTATE_H

#include "CodeGen/Late/Latency/LatencyInstr.h"
#include "llvm/ADT/BitVector.h"

namespace llvm {
class KGPUTargetMachine;

namespace KGPU {

/// One access of one register.
struct LatencyHandlerRegDep {
  uint32_t Slot;  ///< Of the instruction; 0 when it is in a block before.
  uint32_t Cycle; ///< When the access takes effect.
  LatencyDepType Type;
  LatencyDepRequirements Most; ///< That any later access has to wait for.
  /// Sync flags that came later.
  uint8_t Syncs = LatencyDepRequirements::NoSync;
  /// Diverged lanes have met since.
  bool Joined = false;
  /// The halves of the register that were written again through registers that
  /// share its storage.
  uint8_t Rewritten = 0;

  bool operator==(const LatencyHandlerRegDep &D) const {
    return Slot == D.Slot && Cycle == D.Cycle && Type == D.Type &&
           Syncs == D.Syncs && Joined == D.Joined && Rewritten == D.Rewritten;
  }
};

using LatencyHandlerRegDeps = SmallVector<LatencyHandlerRegDep, 3>;

/// What flows from block to block.
struct LatencyHandlerBlockState {
  /// By their numbers, in order: a function has thousands of blocks, and most
  /// leave few.
  std::vector<std::pair<unsigned, LatencyHandlerRegDeps>> Regs;
  /// Constant registers with a write that the sync flag has to wait for. Empty
  /// outside the preamble, where nothing writes them.
  BitVector ConstRegShortSyncs, ConstRegLongSyncs;
  /// Constant registers may not be written any more.
  bool IsConstRamLocked = false;

  bool merge(const LatencyHandlerBlockState &From);
  bool operator==(const LatencyHandlerBlockState &Other) const;
};

class LatencyHandlerState {
public:
  explicit LatencyHandlerState(const KGPUTargetMachine &TM);

  /// \p KnowsEntry: the block runs in every execution, so that nothing can be
  /// pending but what its predecessors left.
  void startBlock(const LatencyHandlerBlockState &Start, bool KnowsEntry);
  /// What the block leaves to its successors. Ends the block.
  LatencyHandlerBlockState finishBlock();

  void startInstr() { Slot += 2; }
  /// For what comes before the next instruction, but after this one.
  void finishInstr() { ++Slot; }
  void advance(unsigned Cycles) { Clock += Cycles; }
  void recordSyncs(uint8_t Syncs);
  void recordJoinPoint() { LastJoin = Slot; }

  /// Goes on behind a call. Nothing waits for a sync flag there.
  void returnFrom(LatencyHandlerBlockState Callee);

  /// What the access has to wait for. The sync flags count as set from now on.
  LatencyDepRequirements check(const LatencyAccess &Access);
  /// \p Cycles is the duration of the instruction, which the clock has passed.
  void record(const LatencyAccess &Access, unsigned Cycles);

private:
  ArrayRef<KGPURegisterInfo::RegAlias> getAliases(MCRegister Reg) const;
  bool hasDeps(MCRegister Reg) const;
  LatencyHandlerRegDeps &getDeps(MCRegister Reg);
  /// What a write of \p Reg before the block needs, on a path that nobody
  /// knows.
  LatencyDepRequirements getUnknown(MCRegister Reg) const;

  uint8_t getSyncs(const LatencyHandlerRegDep &D) const;
  bool hasJoined(const LatencyHandlerRegDep &D) const {
    return D.Joined || D.Slot < LastJoin;
  }
  /// \p Cycles that the clock has not passed yet count as well.
  bool isPending(const LatencyHandlerRegDep &D, unsigned Cycles = 0) const;

  LatencyDepRequirements checkConst(const LatencyAccess &Access);
  LatencyDepRequirements checkAgainst(MCRegister PredReg, uint8_t AliasMask,
                                      const LatencyAccess &Access);
  void recordConst(const LatencyAccess &Access);
  void clearDeps(MCRegister Reg);
  void settle(LatencyHandlerRegDeps &Deps);

  const KGPUTargetMachine &TM;
  const bool IsKernelModule;
  /// But for the registers, which the block needs by number.
  LatencyHandlerBlockState Flow;
  struct Register {
    LatencyHandlerRegDeps Deps;
    bool IsMentioned = false;
  };
  /// Up to the constant ones, which come last. Those that the block has not
  /// mentioned have no dependencies.
  std::vector<Register> Regs;
  std::vector<MCPhysReg> Mentioned;
  /// Nothing can be pending but what the predecessors have mentioned.
  bool KnowsEntry = true;
  uint32_t Slot = 0;
  uint32_t Clock = 0;
  /// Slots of the last ones; 0: none in this block.
  uint32_t LastShortSync = 0, LastLongSync = 0, LastJoin = 0;
};

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_LATE_LATENCY_LATENCYSTATE_H
