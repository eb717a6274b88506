//===- RegisterMatrix.h - Which values are in which registers ---*- C++ -*-===//
//
// LLVM's matrix prepares a place for every register before it looks at a
// function. With thousands of constant registers that took longer than the
// allocation itself. Here a register gets its place when it is used.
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

  /// Whether something that is no virtual register holds \p Reg: a use of the
  /// register itself, or a call that changes it.
  bool isFixed(const LiveInterval &LI, MCRegister Reg);

  /// Whether anything at all holds \p Reg while \p LI lives.
  bool isTaken(const LiveInterval &LI, MCRegister Reg) {
    Place &P = getPlace(Reg);
    if (!Bits)
      return isTakenByRange(LI, Reg, P);
    enter(LI);
    return (!Usable.empty() && !Usable.test(Reg)) || P.Taken.overlaps(Current);
  }

  /// The first slot of \p Range in which a value holds \p Reg, or its end. Once
  /// changes are expected.
  SlotIndex findHolder(const LiveRange &Range, MCRegister Reg) {
    return findHolder(Range, getPlace(Reg));
  }

  /// The values in \p Reg that \p LI meets, once changes are expected.
  LiveIntervalUnion::Query &query(const LiveRange &LI, MCRegister Reg);

  /// Forgets what queries found. For changes of intervals that have no register
  /// yet.
  void invalidateVirtRegs() { ++UserTag; }

  /// To be called before somebody has to make room, and before the first change
  /// of code or of a value that has a register. Many functions need none.
  void expectChanges();

private:
  struct Place {
    Place(LiveIntervalUnion::Allocator &Segments, const LiveRange &Fixed)
        : Values(Segments), Fixed(Fixed) {}
    LiveIntervalUnion Values; ///< Once changes are expected.
    LiveIntervalUnion::Query Query;
    /// Where the code names the register itself.
    const LiveRange &Fixed;
    InterferenceBits Taken; ///< By any of them, until changes are expected.
    /// The first segment of a value that ends behind \c From.
    struct Segment {
      SlotIndex From, Start, Stop;
      unsigned Tag = ~0u; ///< Of the values among which it was found.
    };
    Segment Found; ///< By the last search. The next one mostly meets it, too.
  };
  /// Asked for every register that might be free.
  Place &getPlace(MCRegister Reg) {
    const auto &Part = Parts[Reg / PartSize];
    Place *P = Part ? (*Part)[Reg % PartSize].get() : nullptr;
    return LLVM_LIKELY(P) ? *P : makePlace(Reg);
  }
  Place &makePlace(MCRegister Reg);
  bool isTakenByRange(const LiveInterval &LI, MCRegister Reg, Place &P);
  SlotIndex findHolder(const LiveRange &Range, Place &P);
  bool isFixed(const LiveInterval &LI, MCRegister Reg, const Place &P);
  /// Makes \p LI the interval looked at.
  void enter(const LiveInterval &LI) {
    if (CurrentOf != LI.reg() || CurrentAt != UserTag)
      enterNew(LI);
  }
  void enterNew(const LiveInterval &LI);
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

  Optional<SlotBits> Bits; ///< Until changes are expected.

  /// Calls by the registers that they keep: values may live across thousands,
  /// which are mostly calls of few functions.
  DenseMap<const uint32_t *, SmallVector<SlotIndex, 4>> Calls;

  /// The interval looked at last, its slots, and the registers that calls leave
  /// to it.
  Register CurrentOf;
  unsigned CurrentAt = 0;
  SlotWords Current;
  BitVector Usable;
};

} // namespace llvm

#endif // KCLC_CODEGEN_REGALLOC_GREEDY_REGISTERMATRIX_H
