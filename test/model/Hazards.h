//===- Hazards.h - Registers whose values are still on their way ----------===//
//
// The machine itself finishes every instruction at once. This record notices
// what the hardware would get wrong: a register used before a wait flag, or
// too few cycles after it was written.
//
// Waits are followed lane by lane, because each lane has its own path through
// the program: a wait counts only for the lanes that ran it.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_MODEL_HAZARDS_H
#define KCLC_MODEL_HAZARDS_H

#include "ALU.h"
#include <string>
#include <vector>

namespace model {

/// The unit that reads or writes a register.
enum class Unit : uint8_t {
  ALU,
  Addend, // the third source of a multiply-add is read later
  Scalar, // an ALU instruction that has only uniform operands
  EFU,
  Texture,
  Memory, // global and private
  Local,
  Generic,
  Flow
};

struct HazardTraits {
  bool HasScalarUnit = false;
  /// It sets address registers, too.
  bool HasScalarAddresses = false;
  /// A join point costs a multiply-add its shorter distance.
  bool JoinDelaysAddend = false;
  /// Two repetitions on half registers take one cycle.
  bool HalfPairs = false;
};

/// A place in the register files, in units of 16 bits.
struct Slots {
  uint16_t First;
  uint8_t Count;
  bool Uniform;
  /// a0, a1 and the predicates.
  bool Special;
};

class Hazards {
public:
  static constexpr unsigned NumSlots = 648;

  explicit Hazards(const HazardTraits &Traits);

  /// Honours the flags of \p I. Call it before the accesses.
  void begin(const Instruction &I, LaneMask Active);
  /// Each returns null, or what is missing. \p Cycle counts from the start of
  /// the instruction.
  const char *read(Unit U, Slots S, unsigned Cycle, LaneMask Active);
  const char *write(Unit U, Slots S, unsigned Cycle, LaneMask Active);
  /// Stores leave no register behind, but a barrier has to wait for them.
  void store(Unit U, LaneMask Active);
  const char *barrier(LaneMask Active) const;
  /// \p Cycles that the instruction took, its idle ones included.
  void end(unsigned Cycles) { Clock += Cycles; }

  const HazardTraits &traits() const { return Traits; }
  uint64_t clock() const { return Clock; }

private:
  /// An access that only a wait flag finishes.
  struct Access {
    Unit By;
    bool IsWrite;
    Slots Where;
    LaneMask NeedShort, NeedLong;
  };
  struct Written {
    uint64_t Cycle = 0;
    LaneMask Lanes = 0;
    Unit By = Unit::ALU;
    uint8_t Count = 0;
  };

  const char *check(Unit U, bool IsWrite, Slots S, unsigned Cycle,
                    LaneMask Active) const;
  void add(Unit U, bool IsWrite, Slots S, LaneMask Active);
  void recount();

  HazardTraits Traits;
  uint64_t Clock = 16; // nothing before the start is recent
  uint64_t LastJoin = 0;
  std::vector<Access> Pending;
  uint8_t NumPending[NumSlots] = {};
  Written Last[NumSlots];
  LaneMask StoresShort = 0, StoresLong = 0;
};

} // namespace model

#endif // KCLC_MODEL_HAZARDS_H
