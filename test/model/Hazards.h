//===- Hazards.h - Detect missing waits -----------------------------------===//
//
// The hardware has no interlocks: an instruction that uses a register too early
// reads or overwrites a wrong value. The model executes instructions
// immediately. This class reports registers that are used without the required
// sync flag, or too few cycles after their definition.
//
// It tracks waits for each lane, since lanes can take different paths: a flag
// only applies to the lanes that execute it.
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
  Addend, ///< Source 2 of a multiply-add, which is read later.
  Scalar, ///< An ALU instruction with only uniform operands.
  EFU,
  Texture,
  Memory, ///< Global and private memory.
  Local,
  Generic,
  Ray, ///< Reads its sources late.
  Flow
};

struct HazardTraits {
  bool HasScalarUnit = false;
  /// The scalar unit can write address registers.
  bool HasScalarAddresses = false;
  /// After a join point, the addend of a multiply-add has the latency of the
  /// other sources.
  bool JoinDelaysAddend = false;
  /// Repeated instructions on half registers execute two repetitions per cycle.
  bool HalfPairs = false;
};

/// A register, as a range of units of 16 bits.
struct Slots {
  uint16_t First;
  uint8_t Count;
  bool Uniform;
  /// Whether it is a0, a1 or a predicate.
  bool Special;
};

class Hazards {
public:
  static constexpr unsigned NumSlots = 648;

  explicit Hazards(const HazardTraits &Traits);

  /// Applies the sync flags of \p I. Has to be called before its accesses.
  void begin(const Instruction &I, LaneMask Active);
  /// Record an access, \p Cycle cycles after the start of the instruction.
  /// Return null, or a description of the missing wait.
  const char *read(Unit U, Slots S, unsigned Cycle, LaneMask Active);
  const char *write(Unit U, Slots S, unsigned Cycle, LaneMask Active);
  /// Records a store. It defines no register, but barriers have to wait for it.
  void store(Unit U, LaneMask Active);
  const char *barrier(LaneMask Active) const;
  /// Advances the clock by the cycles of an instruction, including idle ones.
  void end(unsigned Cycles) { Clock += Cycles; }

  const HazardTraits &traits() const { return Traits; }
  uint64_t clock() const { return Clock; }

private:
  /// A pending access, which needs a sync flag in some lanes.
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
  uint64_t Clock = 16; ///< Larger than all latencies.
  uint64_t LastJoin = 0;
  std::vector<Access> Pending;
  uint8_t NumPending[NumSlots] = {};
  Written Last[NumSlots];
  LaneMask StoresShort = 0, StoresLong = 0;
};

} // namespace model

#endif // KCLC_MODEL_HAZARDS_H
