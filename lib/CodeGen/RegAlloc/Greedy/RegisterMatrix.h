//===- RegisterMatrix.h - Which values are in which registers ---*- C++ -*-===//
//
// The infrastructure's matrix prepares a place for every register before it
// looks at a function. With thousands of constant registers that took longer
// than the allocation itself. Here a register gets its place when it is used.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_REGALLOC_GREEDY_REGISTERMATRIX_H
#define KCLC_CODEGEN_REGALLOC_GREEDY_REGISTERMATRIX_H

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

  /// Whether something that is no virtual register holds \p Reg: a use of the
  /// register itself, or a call that changes it.
  bool isFixed(const LiveInterval &LI, MCRegister Reg);

  /// Whether anything at all holds \p Reg while \p LI lives.
  bool isTaken(const LiveInterval &LI, MCRegister Reg) {
    const Place &P = getPlace(Reg);
    // Values come in the order of the program: if one is in the way, it is most
    // often the latest, which takes no search.
    return meetsLatest(LI, P) || isTakenOtherwise(LI, Reg, P);
  }

  /// The values in \p Reg that \p LI meets.
  LiveIntervalUnion::Query &query(const LiveRange &LI, MCRegister Reg);

  /// Forgets what queries found. For changes of intervals that have no register
  /// yet.
  void invalidateVirtRegs() { ++UserTag; }

  /// To be called before the first change of code or of a value that has a
  /// register. Until then, ends of values are compared by their numbers.
  void expectChanges() { IsSteady = false; }

private:
  /// From where to where a value lives, without a gap if it is in one piece.
  struct Span {
    int Begin = 0, End = 0;
    bool IsWhole = false;
  };
  struct Place {
    Place(LiveIntervalUnion::Allocator &Segments, const LiveRange &Fixed)
        : Values(Segments), Fixed(Fixed) {}
    LiveIntervalUnion Values;
    LiveIntervalUnion::Query Query;
    /// Where the code names the register itself.
    const LiveRange &Fixed;
    /// The value that came last, if it is still there. The spiller may erase it
    /// without a word.
    Register Latest;
    Span LatestSpan;
  };
  /// Asked for every register that might be free.
  Place &getPlace(MCRegister Reg) {
    const auto &Part = Parts[Reg / PartSize];
    Place *P = Part ? (*Part)[Reg % PartSize].get() : nullptr;
    return LLVM_LIKELY(P) ? *P : makePlace(Reg);
  }
  Place &makePlace(MCRegister Reg);
  bool isFixed(const LiveInterval &LI, MCRegister Reg, const Place &P);
  bool isTakenOtherwise(const LiveInterval &LI, MCRegister Reg, const Place &P);
  bool overlapsLatest(const LiveInterval &LI, const Place &P) const;
  bool meetsLatest(const LiveInterval &LI, const Place &P) {
    if (!IsSteady)
      return overlapsLatest(LI, P);
    if (CurrentOf != LI.reg() || CurrentAt != UserTag) {
      CurrentOf = LI.reg();
      CurrentAt = UserTag;
      Current = getSpan(LI);
    }
    const Span &Latest = P.LatestSpan;
    return Current.Begin < Latest.End && Latest.Begin < Current.End &&
           ((Current.IsWhole && Latest.IsWhole) || overlapsLatest(LI, P));
  }
  Span getSpan(const LiveInterval &LI) const;
  void removeChangedByCalls(const LiveInterval &LI, BitVector &Regs) const;

  LiveIntervals &LIS;
  VirtRegMap &VRM;
  const TargetRegisterInfo &TRI;
  LiveIntervalUnion::Allocator Segments;
  /// By register, none of which contains another. In parts, since a function
  /// touches few of the thousands.
  static constexpr unsigned PartSize = 64;
  std::vector<std::unique_ptr<std::array<std::unique_ptr<Place>, PartSize>>>
      Parts;
  unsigned UserTag = 1;

  bool IsSteady = true;
  /// Of the interval looked at last.
  Span Current;
  Register CurrentOf;
  unsigned CurrentAt = 0;

  /// Calls by the registers that they keep: values may live across thousands,
  /// which are mostly calls of few functions.
  DenseMap<const uint32_t *, SmallVector<SlotIndex, 4>> Calls;

  /// The registers that calls leave to the interval looked at last.
  Register MaskedFor;
  unsigned MaskedAt = 0;
  BitVector Usable;
};

} // namespace llvm

#endif // KCLC_CODEGEN_REGALLOC_GREEDY_REGISTERMATRIX_H
