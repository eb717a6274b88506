//===- LatencyCalculator.cpp - Latencies of data hazards ------------------===//

#include "CodeGen/Schedule/LatencyCalculator.h"
#include "Chip/TargetFeatures.h"
#include "Support/Recovery.h"

using namespace llvm;
using namespace llvm::KGPU;

using Need = LatencyDepRequirements;

constexpr LatencyReg::Table::Table() {
  auto Add = [this](MCPhysReg First, MCPhysReg Last, uint8_t New) {
    for (unsigned Reg = First; Reg <= Last; ++Reg)
      Traits[Reg] |= New;
  };
  Add(C0_0, C0_3, Const);
  Add(HC0_0, HC0_3, Const | Half);
  Add(HR0_0, HR47_3, Half);
  Add(HUR0_0, HUR7_3, Uniform | Half);
  Add(UR0_0, UR7_3, Uniform);
  Add(HW_A0, HW_A1, Address);
  Add(HW_PC, HW_PC, Control);
  Add(P0_0, P0_3, Control);
}

constexpr LatencyReg::Table LatencyReg::Registers;

static constexpr Need Nothing = {0, Need::NoSync}, Short = {0, Need::Short},
                      Long = {0, Need::Long}, Both = {0, Need::Both};
static constexpr Need cycles(uint8_t N) { return {N, Need::NoSync}; }

template <typename... Types>
static bool isOneOf(LatencyDepType Type, Types... Any) {
  return ((Type == Any) || ...);
}

/// The wait after a global, private or generic access has used \p Reg.
static Need afterMemoryRead(LatencyReg Reg) {
  return Reg.isUniform() && getTargetFeatures().Workarounds.UniformGenericWait()
             ? Both
             : Short;
}

bool LatencyCalculator::isReadDependency(LatencyDepType Type) {
  KCLC_ASSERT(Type <= ALIAS_SRC && "Bad LatencyDepType");
  return isOneOf(Type, NO_LATENCY, ASM_SRC, SALU_SRC, ALU_SRC, ALU_MAD_SRC,
                 ANY_ALU_SRC, EFU_SRC, FLOW_SRC, TEX_SRC, ITEX_SRC,
                 GENERIC_MEM_SRC, MEM_SRC, LOCAL_MEM_SRC, RAY_SRC0, RAY_SRC,
                 ALIAS_SRC);
}

/// Whether no later access has to wait for one of this type.
static bool needsNoWait(LatencyDepType Type) {
  return isOneOf(Type, NO_LATENCY, INTERP_SRC, LM_BROADCAST_SRC,
                 CONSTANT_RAM_LOCK, ALU_SRC, ALU_MAD_SRC, FLOW_SRC, ALIAS_SRC);
}

Need LatencyCalculator::getMax(LatencyDepType Type, LatencyReg Reg) {
  // Writes of constant registers don't have to wait for earlier reads.
  if (needsNoWait(Type) || (isReadDependency(Type) && Reg.isConst()))
    return Nothing;
  switch (Type) {
  case UNKNOWN_DST:
    if (Reg.isUniform())
      return Short;
    return Reg.Reg == HW_A1 ? Need{6, Need::Short} : Nothing;
  case ASM_DST:
    return {7, uint8_t(Reg.isUniform() ? Need::Short : Need::NoSync)};
  case SALU_DST:
    return {2, Need::Short};
  case ALU_DST:
    return Reg.isUniform() ? Short : cycles(7);
  case ANY_ALU_DST:
    return getMax(ALU_DST, Reg) | getMax(SALU_DST, Reg);
  case LDLV_DST:
  case LOCAL_STORE_DST:
  case ASM_SRC:
  case SALU_SRC:
  case ANY_ALU_SRC:
  case EFU_DST:
  case EFU_SRC:
  case TEX_SRC:
  case ITEX_SRC:
  case LOCAL_MEM_DST:
  case LOCAL_MEM_SRC:
  case RAY_SRC0:
    return Short;
  case TEX_DST:
  case QUICK_TEX_DST:
  case ITEX_DST:
  case RAY_DST:
  case RAY_SRC:
    return Long;
  case GENERIC_MEM_DST:
    return Both;
  case MEM_DST:
    return Reg.isUniform() ? Both : Long;
  case GENERIC_MEM_SRC:
  case MEM_SRC:
    return afterMemoryRead(Reg);
  default:
    KCLC_UNREACHABLE("all types are listed");
  }
}

static Need afterALUWrite(LatencyReg PredReg, LatencyDepType Succ,
                          LatencyReg SuccReg, bool Joined) {
  if (PredReg.isUniform())
    return Short;
  const bool ChangesWidth = PredReg.isHalf() != SuccReg.isHalf();
  const bool IsSpecial = PredReg.isSpecial();
  switch (Succ) {
  case NO_LATENCY:
  case UNKNOWN_DST:
  case ALU_DST:
    return Nothing;
  case SALU_DST:
  case SALU_SRC:
    return IsSpecial ? cycles(7) : Short;
  case ALU_SRC:
    return cycles(ChangesWidth || IsSpecial ? 7 : 4);
  case ALU_MAD_SRC:
    if (ChangesWidth || IsSpecial)
      return cycles(7);
    return cycles(Joined && getTargetFeatureFlag(KF_LONGER_PAIR_LATENCY) ? 4
                                                                         : 2);
  default:
    return cycles(7);
  }
}

static Need afterScalarWrite(LatencyReg PredReg, LatencyDepType Succ) {
  if (Succ == SALU_DST)
    return Nothing;
  return Succ == SALU_SRC && !PredReg.isAddress() ? cycles(2) : Short;
}

static Need afterGenericWrite(LatencyDepType Succ) {
  if (isOneOf(Succ, GENERIC_MEM_DST, LOCAL_MEM_DST))
    return Long;
  return Succ == MEM_DST ? Short : Both;
}

static Need afterMemoryWrite(LatencyReg PredReg, LatencyDepType Succ) {
  if (Succ == MEM_DST)
    return PredReg.isUniform() ? Short : Nothing;
  return PredReg.isUniform() ? Both : Long;
}

/// \p Wait, if \p Succ is a write by a unit that isn't \p InOrder with the
/// earlier read; otherwise nothing.
template <typename... Types>
static Need afterRead(Need Wait, LatencyDepType Succ, Types... InOrder) {
  return LatencyCalculator::isReadDependency(Succ) || isOneOf(Succ, InOrder...)
             ? Nothing
             : Wait;
}

/// Splits an access by the ALU or the scalar unit into its two alternatives.
/// Returns false for other types.
static bool splitAnyALU(LatencyDepType Type, LatencyDepType &A,
                        LatencyDepType &B) {
  if (!isOneOf(Type, ANY_ALU_SRC, ANY_ALU_DST))
    return false;
  A = Type == ANY_ALU_SRC ? ALU_SRC : ALU_DST;
  B = Type == ANY_ALU_SRC ? SALU_SRC : SALU_DST;
  return true;
}

Need LatencyCalculator::getBetween(LatencyDepType Pred, LatencyReg PredReg,
                                   LatencyDepType Succ, LatencyReg SuccReg,
                                   bool Joined) {
  LatencyDepType A, B;
  if (splitAnyALU(Pred, A, B))
    return getBetween(A, PredReg, Succ, SuccReg, Joined) |
           getBetween(B, PredReg, Succ, SuccReg, Joined);
  if (splitAnyALU(Succ, A, B))
    return getBetween(Pred, PredReg, A, SuccReg, Joined) |
           getBetween(Pred, PredReg, B, SuccReg, Joined);
  if (needsNoWait(Pred))
    return Nothing;
  switch (Pred) {
  case UNKNOWN_DST:
    return SuccReg.isUniform() ||
                   (SuccReg.Reg == HW_A1 && !isReadDependency(Succ))
               ? Short
               : Nothing;
  case LDLV_DST:
    return Succ == INTERP_SRC ? Short : Nothing;
  case LOCAL_STORE_DST:
    return Succ == LM_BROADCAST_SRC ? Short : Nothing;
  case ASM_SRC:
    // Inline assembly may read it by any unit.
    return afterRead(Short, Succ);
  case ASM_DST:
    return getMax(ASM_DST, PredReg);
  case SALU_DST:
    return afterScalarWrite(PredReg, Succ);
  case SALU_SRC:
    return Succ == SALU_DST && PredReg.isAddress()
               ? Short
               : afterRead(Short, Succ, SALU_DST);
  case ALU_DST:
    return afterALUWrite(PredReg, Succ, SuccReg, Joined);
  case EFU_DST:
  case LOCAL_MEM_DST:
    return Short;
  case EFU_SRC:
    return afterRead(Short, Succ, EFU_DST);
  case TEX_DST:
  case QUICK_TEX_DST:
  case ITEX_DST:
    return Succ == Pred ? Nothing : Long;
  case TEX_SRC:
    return afterRead(Short, Succ, TEX_DST, QUICK_TEX_DST);
  case ITEX_SRC:
    return afterRead(Short, Succ, TEX_DST, QUICK_TEX_DST, ITEX_DST);
  case GENERIC_MEM_DST:
    return afterGenericWrite(Succ);
  case GENERIC_MEM_SRC:
    return afterRead(afterMemoryRead(PredReg), Succ, GENERIC_MEM_DST);
  case MEM_DST:
    return afterMemoryWrite(PredReg, Succ);
  case MEM_SRC:
    return afterRead(afterMemoryRead(PredReg), Succ, GENERIC_MEM_DST, MEM_DST);
  case LOCAL_MEM_SRC:
    return afterRead(Short, Succ, GENERIC_MEM_DST, LOCAL_MEM_DST);
  case RAY_DST:
    return Long;
  case RAY_SRC0:
    return afterRead(Short, Succ, RAY_DST);
  case RAY_SRC:
    return afterRead(Long, Succ, RAY_DST);
  default:
    KCLC_UNREACHABLE("all types are listed");
  }
}
