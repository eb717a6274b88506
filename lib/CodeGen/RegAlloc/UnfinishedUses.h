//===- UnfinishedUses.h - What slow instructions still touch ----*- C++ -*-===//
//
// Memory accesses, samples and the special functions go on while others run.
// Whoever writes a register that one of them still reads or writes waits for
// all of them (a short sync), unless somebody has waited for a result anyway.
// Allocators leave such registers alone as long as that costs no new one.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_REGALLOC_UNFINISHEDUSES_H
#define KCLC_CODEGEN_REGALLOC_UNFINISHEDUSES_H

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
template <typename Index> class UnfinishedUses {
  struct Span {
    Index Start, End;
    /// The latest end of all spans up to this one.
    Index LatestEnd;
  };
  /// By their starts. Allocators go through the program in its order, so new
  /// ones mostly come last.
  using Spans = SmallVector<Span, 4>;
  DenseMap<Register, SmallVector<std::pair<Index, Index>, 2>> Of;
  DenseMap<unsigned, Spans> In;

  static typename Spans::const_iterator findBehind(const Spans &All, Index At) {
    return partition_point(All, [&](const Span &S) { return S.Start <= At; });
  }
  static void insert(Spans &All, Index Start, Index End) {
    const size_t Place = findBehind(All, Start) - All.begin();
    All.insert(All.begin() + Place, {Start, End, End});
    for (size_t I = std::max<size_t>(Place, 1); I < All.size(); ++I) {
      const Index Latest = std::max(All[I].End, All[I - 1].LatestEnd);
      if (I > Place && All[I].LatestEnd == Latest)
        break;
      All[I].LatestEnd = Latest;
    }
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
    for (const auto &[Start, End] : Found->second)
      insert(All, Start, End);
  }
  /// How many unfinished uses a value meets that is written to one of \p Places
  /// at \p Starts.
  unsigned count(ArrayRef<Index> Starts, ArrayRef<MCPhysReg> Places) const {
    unsigned Count = 0;
    for (MCPhysReg Phys : Places) {
      const auto Found = In.find(Phys);
      if (Found == In.end())
        continue;
      const Spans &All = Found->second;
      for (Index Start : Starts)
        for (auto S = findBehind(All, Start);
             S != All.begin() && Start < std::prev(S)->LatestEnd; --S)
          Count += Start < std::prev(S)->End;
    }
    return Count;
  }
};

/// The best of some free places.
struct QuietestPlace {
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

#endif // KCLC_CODEGEN_REGALLOC_UNFINISHEDUSES_H
