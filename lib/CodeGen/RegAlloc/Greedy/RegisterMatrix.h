//===- RegisterMatrix.h - Live ranges of each physical register -*- C++ -*-===//
//
// Records which live intervals are assigned to each physical register, and
// finds out whether another interval interferes with them. Replaces LLVM's
// LiveRegMatrix, which has data for all registers and clears it after each
// function, also for thousands of constant registers. This class creates the
// data of a register when it is first needed.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_REGALLOC_GREEDY_REGISTERMATRIX_H
#define KCLC_CODEGEN_REGALLOC_GREEDY_REGISTERMATRIX_H

#include "CodeGen/RegAlloc/Greedy/InterferenceBits.h"
#include "llvm/ADT/BitVector.h"
#include "llvm/ADT/DenseMap.h"
#include "llvm/CodeGen/LiveIntervalUnion.h"
#include <vector>

namespace llvm {
class LiveIntervals;
class MachineFunction;
class VirtRegMap;

class RegisterMatrix {
public:
  RegisterMatrix(const MachineFunction &MF, LiveIntervals &LIS,
                 VirtRegMap &VRM);

  void assign(LiveInterval &LI, MCRegister Reg);
  void unassign(LiveInterval &LI);

  /// Whether \p LI interferes with operands that name \p Reg itself, or with a
  /// call that clobbers it.
  bool hasFixedInterference(const LiveInterval &LI, MCRegister Reg);

  /// Whether \p LI interferes with anything in \p Reg.
  bool hasInterference(const LiveInterval &LI, MCRegister Reg) {
    PhysRegInfo &P = getInfo(Reg);
    if (!Bits)
      return hasUnionInterference(LI, Reg, P);
    setCurrent(LI);
    return (!Usable.empty() && !Usable.test(Reg)) ||
           P.Interference.overlaps(Current);
  }

  /// Returns the first slot of \p Range in which a virtual register is assigned
  /// to \p Reg, or the end of \p Range. Needs the unions.
  SlotIndex findInterference(const LiveRange &Range, MCRegister Reg) {
    return findInterference(Range, getInfo(Reg));
  }

  /// Returns a query for the virtual registers in \p Reg that interfere with
  /// \p LI. Needs the unions.
  LiveIntervalUnion::Query &query(const LiveRange &LI, MCRegister Reg);

  /// Invalidates cached queries. Has to be called when the interval of an
  /// unassigned register changes.
  void invalidateVirtRegs() { ++UserTag; }

  /// Replaces the interference bits with LiveIntervalUnions. Has to be called
  /// before the first eviction, and before instructions or the interval of an
  /// assigned register change. Many functions need none of that.
  void buildUnions();

private:
  struct PhysRegInfo {
    PhysRegInfo(LiveIntervalUnion::Allocator &Segments, const LiveRange &Fixed)
        : Assigned(Segments), Fixed(Fixed) {}
    LiveIntervalUnion Assigned; ///< Unused while there are bits.
    LiveIntervalUnion::Query Query;
    /// Of operands that name the register itself.
    const LiveRange &Fixed;
    InterferenceBits Interference; ///< Unused once there are unions.
    /// A segment of \c Assigned: the first one that ends after \c From.
    struct Segment {
      SlotIndex From, Start, Stop;
      unsigned Tag = ~0u; ///< The version of \c Assigned.
    };
    /// Result of the last search. The next one often finds the same segment.
    Segment Found;
  };
  /// Called for every register that may be free.
  PhysRegInfo &getInfo(MCRegister Reg) {
    const auto &Chunk = Chunks[Reg / ChunkSize];
    PhysRegInfo *P = Chunk ? (*Chunk)[Reg % ChunkSize].get() : nullptr;
    return LLVM_LIKELY(P) ? *P : makeInfo(Reg);
  }
  PhysRegInfo &makeInfo(MCRegister Reg);
  bool hasUnionInterference(const LiveInterval &LI, MCRegister Reg,
                            PhysRegInfo &P);
  SlotIndex findInterference(const LiveRange &Range, PhysRegInfo &P);
  bool hasFixedInterference(const LiveInterval &LI, MCRegister Reg,
                            const PhysRegInfo &P);
  /// Caches the slots and the usable registers of \p LI, unless they are
  /// cached.
  void setCurrent(const LiveInterval &LI) {
    if (CurrentReg != LI.reg() || CurrentTag != UserTag)
      computeCurrent(LI);
  }
  void computeCurrent(const LiveInterval &LI);
  void removeClobbered(const LiveInterval &LI, BitVector &Regs) const;

  LiveIntervals &LIS;
  VirtRegMap &VRM;
  const TargetRegisterInfo &TRI;
  LiveIntervalUnion::Allocator Segments;
  /// By register, since no register contains another one. Allocated in chunks,
  /// since a function uses few of the thousands.
  static constexpr unsigned ChunkSize = 64;
  std::vector<
      std::unique_ptr<std::array<std::unique_ptr<PhysRegInfo>, ChunkSize>>>
      Chunks;
  unsigned UserTag = 1;

  Optional<SlotBits> Bits; ///< None once there are unions.

  /// The slots of calls by register mask. Live ranges may contain thousands of
  /// calls, mostly of few functions.
  DenseMap<const uint32_t *, SmallVector<SlotIndex, 4>> Calls;

  /// The interval of the last query, its slots, and the registers that no call
  /// in it clobbers.
  Register CurrentReg;
  unsigned CurrentTag = 0;
  SlotWords Current;
  BitVector Usable;
};

} // namespace llvm

#endif // KCLC_CODEGEN_REGALLOC_GREEDY_REGISTERMATRIX_H
