//===- LatencyCalculator.h - Latencies of data hazards ----------*- C++ -*-===//
//
// The pipeline has no interlocks for registers. After a write, a later access
// may have to wait until the value is there; after a read by most units, a
// later write may have to wait until the operand has been read. Depending on
// the units, that takes a number of cycles, a sync flag or both. This file
// returns the necessary wait for each pair of accesses.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_SCHEDULE_LATENCYCALCULATOR_H
#define KCLC_CODEGEN_SCHEDULE_LATENCYCALCULATOR_H

#include "CodeGen/Target/Registers/KGPURegisterInfo.h"

namespace llvm {
namespace KGPU {

/// The unit that accesses a register. `DST` are writes, `SRC` are reads.
/// INTERP_SRC and LM_BROADCAST_SRC are events without a register, which count
/// as writes.
enum LatencyDepType : uint8_t {
  NO_LATENCY,
  UNKNOWN_DST, ///< A write on an unknown path before the block.
  INTERP_SRC,
  LDLV_DST,
  LOCAL_STORE_DST,
  LM_BROADCAST_SRC,
  CONSTANT_RAM_LOCK,
  ASM_DST,
  ASM_SRC,
  SALU_DST, ///< The scalar unit, which computes one result for the wave.
  SALU_SRC,
  ALU_DST,
  ALU_SRC,
  ALU_MAD_SRC, ///< The addend of a multiply-add, which is read last.
  ANY_ALU_DST, ///< The ALU or the scalar unit.
  ANY_ALU_SRC,
  EFU_DST,
  EFU_SRC,
  FLOW_SRC,
  TEX_DST,
  QUICK_TEX_DST,
  TEX_SRC,
  ITEX_DST,
  ITEX_SRC,
  GENERIC_MEM_DST,
  GENERIC_MEM_SRC,
  MEM_DST, ///< Global and private memory.
  MEM_SRC,
  LOCAL_MEM_DST,
  LOCAL_MEM_SRC,
  RAY_DST,
  RAY_SRC0,
  RAY_SRC,
  ALIAS_SRC
};

/// The cycles and sync flags for which an instruction has to wait.
struct LatencyDepRequirements {
  enum SyncFlags : uint8_t { NoSync = 0, Short = 1, Long = 2, Both = 3 };
  /// The maximum latency of results that need no sync flag.
  static constexpr unsigned MAX_CYCLE_LATENCY = 7;

  uint8_t Nops = 0;
  uint8_t Syncs = NoSync;

  explicit operator bool() const { return Nops || Syncs; }
  LatencyDepRequirements &operator|=(LatencyDepRequirements Other) {
    Nops = std::max(Nops, Other.Nops);
    Syncs |= Other.Syncs;
    return *this;
  }
  friend LatencyDepRequirements operator|(LatencyDepRequirements A,
                                          LatencyDepRequirements B) {
    return A |= B;
  }
};

/// A register, or all constant registers of a width, for operands with relative
/// addressing and an unknown range.
class LatencyReg {
public:
  /// Register 0 represents hardware events without a register.
  LatencyReg(MCRegister Reg) : Reg(Reg), Traits(getTraits(Reg)) {}
  static LatencyReg allConsts(bool IsHalf) {
    return LatencyReg(0, Const | (IsHalf ? Half : 0));
  }

  bool isSimpleReg() const { return Reg || !isConst(); }
  bool isConst() const { return Traits & Const; }
  bool isUniform() const { return Traits & Uniform; }
  bool isHalf() const { return Traits & Half; }
  bool isAddress() const { return Traits & Address; }
  /// Whether the register is in neither of the files of the ALU and the scalar
  /// unit, so that both read it later.
  bool isSpecial() const { return Traits & (Address | Control); }

  MCPhysReg Reg;

private:
  enum Trait : uint8_t {
    Half = 1,
    Uniform = 2,
    Const = 4,
    Address = 8,
    Control = 16, ///< Predicates and the program counter.
  };
  /// Indexed by register. Those from XC0_0 on have no entry: all of them are
  /// constant registers.
  struct Table {
    uint8_t Traits[XC0_0] = {};
    constexpr Table();
  };
  static const Table Registers;

  LatencyReg(MCPhysReg Reg, uint8_t Traits) : Reg(Reg), Traits(Traits) {}
  static uint8_t getTraits(MCRegister Reg) {
    return Reg < XC0_0 ? Registers.Traits[Reg]
                       : Const | (Reg < XH0_0 ? 0 : Half);
  }

  uint8_t Traits;
};

struct LatencyCalculator {
  static bool isReadDependency(LatencyDepType Type);
  /// The longest wait of any later access to \p Reg.
  static LatencyDepRequirements getMax(LatencyDepType Type, LatencyReg Reg);
  /// The wait of \p Succ, an access after \p Pred. The registers are equal or
  /// share storage. \p Joined: lanes have reconverged in between.
  static LatencyDepRequirements getBetween(LatencyDepType Pred,
                                           LatencyReg PredReg,
                                           LatencyDepType Succ,
                                           LatencyReg SuccReg, bool Joined);
};

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_SCHEDULE_LATENCYCALCULATOR_H
