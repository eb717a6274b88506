//===- LatencyCalculator.h - Data hazards: what registers wait for --------===//
//
// The pipeline does not check whether a register's value has arrived, or
// whether an earlier reader has fetched it already. An access too soon after
// another one has to wait: a number of cycles, or until one of the two sync
// flags says that the slower units are done.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_SCHEDULE_LATENCYCALCULATOR_H
#define KCLC_CODEGEN_SCHEDULE_LATENCYCALCULATOR_H

#include "CodeGen/Target/Registers/KGPURegisterInfo.h"

namespace llvm {
namespace KGPU {

/// Who accesses a register, and how. `DST` are writes, `SRC` are reads, except
/// for the events INTERP_SRC and LM_BROADCAST_SRC, which come in place of a
/// register write.
enum LatencyDepType : uint8_t {
  NO_LATENCY,
  UNKNOWN_DST, ///< Something before the block, on a path that we do not know.
  INTERP_SRC,
  LDLV_DST,
  LOCAL_STORE_DST,
  LM_BROADCAST_SRC,
  CONSTANT_RAM_LOCK,
  ASM_DST,
  ASM_SRC,
  SALU_DST, ///< The scalar unit, which runs once for the whole wave.
  SALU_SRC,
  ALU_DST,
  ALU_SRC,
  ALU_MAD_SRC, ///< What a multiply-add adds; it is read last.
  ANY_ALU_DST, ///< Either unit.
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

/// Idle cycles and sync flags that an instruction needs in front.
struct LatencyDepRequirements {
  enum SyncFlags : uint8_t { NoSync = 0, Short = 1, Long = 2, Both = 3 };
  /// No result takes longer, unless a sync flag waits for it.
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

/// A register, or all constant registers of a width, which an operand without a
/// known range may reach through the address register.
class LatencyReg {
public:
  /// Register 0 stands for events in the hardware that are tied to no register.
  LatencyReg(MCRegister Reg) : Reg(Reg), Traits(getTraits(Reg)) {}
  static LatencyReg allConsts(bool IsHalf) {
    return LatencyReg(0, Const | (IsHalf ? Half : 0));
  }

  bool isSimpleReg() const { return Reg || !isConst(); }
  bool isConst() const { return Traits & Const; }
  bool isUniform() const { return Traits & Uniform; }
  bool isHalf() const { return Traits & Half; }
  bool isAddress() const { return Traits & Address; }
  /// Neither the general pipeline nor the scalar unit has it close at hand.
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
  /// By number; constant registers come last.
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
  /// What any later access of \p Reg can have to wait for.
  static LatencyDepRequirements getMax(LatencyDepType Type, LatencyReg Reg);
  /// What the second of two accesses has to wait for. The registers differ when
  /// they share storage. \p Joined: diverged lanes have met in between.
  static LatencyDepRequirements getBetween(LatencyDepType Pred,
                                           LatencyReg PredReg,
                                           LatencyDepType Succ,
                                           LatencyReg SuccReg, bool Joined);
};

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_SCHEDULE_LATENCYCALCULATOR_H
