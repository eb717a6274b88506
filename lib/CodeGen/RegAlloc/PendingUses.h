//===- PendingUses.h - Registers that pending instructions use --*- C++ -*-===//
//
// Memory accesses, samples and special functions execute asynchronously. While
// such an instruction is pending, it may still read its operands and write its
// results. An instruction that redefines one of these registers usually has to
// wait at a sync flag, unless the program has waited for a result since. So
// allocators prefer other registers, as long as the function doesn't need more
// registers for that. Likewise, image loads avoid registers that were written a
// few instructions earlier.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_REGALLOC_PENDINGUSES_H
#define KCLC_CODEGEN_REGALLOC_PENDINGUSES_H

#include "llvm/ADT/DenseMap.h"
#include "llvm/ADT/SmallVector.h"
#include "llvm/CodeGen/Register.h"

namespace llvm {
class MachineFunction;
class MachineInstr;

namespace KGPU {

/// Whether allocators avoid registers with pending uses.
bool avoidsShortSyncs();
/// Whether \p MI should not define a register that has just been written. For
/// other slow instructions, that isn't profitable on average.
bool avoidsRecentDefs(const MachineInstr &MI);

/// Calls \p Report for each virtual register that a slow instruction \p User
/// reads or writes. \p Waiter is the first instruction after it that waits for
/// a result of a slow one; null if there is none in the block.
void findPendingUses(const MachineFunction &MF,
                     function_ref<void(Register Reg, const MachineInstr &User,
                                       const MachineInstr *Waiter)>
                         Report);

/// Calls \p Report for each virtual register that an instruction defines,
/// unless that is a slow one, with the few instructions after it from \p First
/// to \p Last. A slow one among them that writes to the same register has to
/// wait. Does nothing for functions without any for which avoidsRecentDefs
/// holds.
void findRecentDefs(const MachineFunction &MF,
                    function_ref<void(Register Reg, const MachineInstr &First,
                                      const MachineInstr &Last)>
                        Report);

/// Spans in which registers are in use by pending instructions, or have been
/// written recently. Records them for virtual registers, and looks them up by
/// physical ones.
template <typename Index> class PendingUses {
  /// Sorted. Allocators usually assign registers in program order, so that new
  /// elements are at the end.
  struct Spans {
    SmallVector<Index, 4> Starts, Ends;
  };
  DenseMap<Register, SmallVector<std::pair<Index, Index>, 2>> VirtRegSpans;
  DenseMap<unsigned, Spans> PhysRegSpans;

  static size_t countUntil(ArrayRef<Index> Sorted, Index At) {
    return partition_point(Sorted, [&](Index I) { return I <= At; }) -
           Sorted.begin();
  }
  static void insert(SmallVectorImpl<Index> &Sorted, Index New) {
    Sorted.insert(Sorted.begin() + countUntil(Sorted, New), New);
  }

public:
  bool empty() const { return VirtRegSpans.empty(); }
  void clear() {
    VirtRegSpans.clear();
    PhysRegSpans.clear();
  }
  void add(Register Reg, Index Start, Index End) {
    VirtRegSpans[Reg].push_back({Start, End});
  }
  /// Has to be called when \p Reg is assigned to \p Phys.
  void assign(Register Reg, MCRegister Phys) {
    const auto Found = VirtRegSpans.find(Reg);
    if (Found == VirtRegSpans.end())
      return;
    Spans &All = PhysRegSpans[Phys];
    for (const auto &[Start, End] : Found->second) {
      insert(All.Starts, Start);
      insert(All.Ends, End);
    }
  }
  /// Counts the spans of \p Regs that contain one of \p Starts, where a value
  /// would be written.
  unsigned count(ArrayRef<Index> Starts, ArrayRef<MCPhysReg> Regs) const {
    unsigned Count = 0;
    for (MCPhysReg Phys : Regs) {
      const auto Found = PhysRegSpans.find(Phys);
      if (Found == PhysRegSpans.end())
        continue;
      // Spans that have begun, minus those that have ended.
      for (Index Start : Starts)
        Count += countUntil(Found->second.Starts, Start) -
                 countUntil(Found->second.Ends, Start);
    }
    return Count;
  }
};

/// The candidate with the fewest stalls so far.
struct LeastStalls {
  MCRegister Reg;
  unsigned Stalls = ~0u;

  void offer(MCRegister NewReg, unsigned NewStalls) {
    if (NewStalls < Stalls) {
      Reg = NewReg;
      Stalls = NewStalls;
    }
  }
  /// Whether the search for a free register can stop, before a candidate that
  /// is in use already or \p IsNew: a new register costs more than a stall.
  bool isFinal(bool IsNew) const { return Reg && (IsNew || !Stalls); }
};

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_REGALLOC_PENDINGUSES_H
