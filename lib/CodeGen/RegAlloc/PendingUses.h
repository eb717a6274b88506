//===- PendingUses.h - What slow instructions still touch -------*- C++ -*-===//
//
// Memory accesses, samples and the special functions go on while others run.
// Whoever writes a register that one of them still reads or writes waits for
// all of them (a short sync), unless somebody has waited for a result anyway.
// Allocators leave such registers alone as long as that costs no new one.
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

/// Whether to do any of this.
bool avoidsShortSyncs();
/// Whether \p MI should not write to what has just been written. Other slow
/// instructions gain nothing on average.
bool avoidsFreshResults(const MachineInstr &MI);

/// Calls \p Report for each virtual register of a slow instruction with the
/// first one that waits for its results; null when the block ends before.
void findUnfinishedUses(
    const MachineFunction &MF,
    function_ref<void(Register Reg, const MachineInstr &User,
                      const MachineInstr *Waiter)>
        Report);

/// Calls \p Report for each virtual register that arithmetic writes, with the
/// instructions of a block that come close behind it: a slow one among them
/// that writes to the same place has to wait. Only for functions in which any
/// avoids that.
void findFreshResults(const MachineFunction &MF,
                      function_ref<void(Register Reg, const MachineInstr &First,
                                        const MachineInstr &Last)>
                          Report);

/// The same by the numbers that an allocator gives to instructions.
template <typename Index> class PendingUses {
  /// Sorted. Allocators go through the program in its order, so new ones mostly
  /// come last.
  struct Spans {
    SmallVector<Index, 4> Starts, Ends;
  };
  DenseMap<Register, SmallVector<std::pair<Index, Index>, 2>> Of;
  DenseMap<unsigned, Spans> In;

  static size_t countUntil(ArrayRef<Index> Sorted, Index At) {
    return partition_point(Sorted, [&](Index I) { return I <= At; }) -
           Sorted.begin();
  }
  static void insert(SmallVectorImpl<Index> &Sorted, Index New) {
    Sorted.insert(Sorted.begin() + countUntil(Sorted, New), New);
  }

public:
  bool empty() const { return Of.empty(); }
  void clear() {
    Of.clear();
    In.clear();
  }
  void add(Register Reg, Index Start, Index End) {
    Of[Reg].push_back({Start, End});
  }
  /// \p Reg has got \p Phys.
  void assign(Register Reg, MCRegister Phys) {
    const auto Found = Of.find(Reg);
    if (Found == Of.end())
      return;
    Spans &All = In[Phys];
    for (const auto &[Start, End] : Found->second) {
      insert(All.Starts, Start);
      insert(All.Ends, End);
    }
  }
  /// How many unfinished uses a value meets that is written to one of \p Places
  /// at \p Starts.
  unsigned count(ArrayRef<Index> Starts, ArrayRef<MCPhysReg> Places) const {
    unsigned Count = 0;
    for (MCPhysReg Phys : Places) {
      const auto Found = In.find(Phys);
      if (Found == In.end())
        continue;
      // Those that have begun, without those that are over.
      for (Index Start : Starts)
        Count += countUntil(Found->second.Starts, Start) -
                 countUntil(Found->second.Ends, Start);
    }
    return Count;
  }
};

/// The best of some free places.
struct LeastStalls {
  MCRegister Place;
  unsigned Waits = ~0u;

  void offer(MCRegister NewPlace, unsigned NewWaits) {
    if (NewWaits < Waits) {
      Place = NewPlace;
      Waits = NewWaits;
    }
  }
  /// Whether a place is no better if it needs a register that nobody uses yet,
  /// or one that is in use: new ones cost more than a wait.
  bool isSettled(bool NeedsNew) const { return Place && (NeedsNew || !Waits); }
};

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_REGALLOC_PENDINGUSES_H
