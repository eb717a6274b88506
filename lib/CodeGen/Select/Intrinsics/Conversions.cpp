//===- Conversions.cpp - Select conversions and rounding ------------------===//
//
// Selects conversions that have a rounding mode or saturate, between integer or
// floating-point types of 16 and 32 bits. Most of them become the instruction
// CVT, whose immediate contains both types. Examples are convert_int_rte() and
// convert_short_sat() of a float in OpenCL C. A plain convert_int() is a cast
// in IR.
//
// Also selects rint and round, which return a floating-point number. There is
// an instruction for each rounding mode: those for floor, ceil and trunc are
// selected in Alu.cpp. Casts.cpp selects the casts of IR, such as fptosi.
//
//===----------------------------------------------------------------------===//

#include "CodeGen/Select/Intrinsics/Handlers.h"

using namespace llvm;

/// Rounding modes, as in the arguments of conversion intrinsics.
enum Rounding { RoundNone, RoundToEven, RoundUp, RoundDown, RoundAway };

static constexpr uint64_t RoundingMods[] = {0, Mod::RoundEven, Mod::RoundUp,
                                            Mod::RoundDown, 0};

static std::pair<KGPU_DATA_TYPE, KGPU_DATA_TYPE> getTypes(unsigned ID) {
  switch (ID) {
#define CONVERSION(FROM, TO)                                                   \
  case Intrinsic::kstr_##FROM##2##TO:                                          \
    return {KGPU_DT_##FROM, KGPU_DT_##TO};
#define KGPU_DT_f16 KGPU_DT_F16
#define KGPU_DT_f32 KGPU_DT_F32
#define KGPU_DT_u16 KGPU_DT_U16
#define KGPU_DT_u32 KGPU_DT_U32
#define KGPU_DT_s16 KGPU_DT_S16
#define KGPU_DT_s32 KGPU_DT_S32
    KGPU_CONVERSIONS(CONVERSION)
#undef CONVERSION
  default:
    KCLC_UNREACHABLE("Unsupported conversion intrinsic!");
  }
}

/// The instruction that rounds a float to an integer, which is a float as well.
static unsigned getRoundingOpcode(bool IsHalf, unsigned Mode) {
  switch (Mode) {
  case RoundNone:
    return IsHalf ? KGPU::HFMOVrr : KGPU::FMOVrr;
  case RoundToEven:
    return IsHalf ? KGPU::HFRNDNEr : KGPU::FRNDNEr;
  case RoundUp:
    return IsHalf ? KGPU::HFCEILr : KGPU::FCEILr;
  case RoundDown:
    return IsHalf ? KGPU::HFLOORr : KGPU::FLOORr;
  case RoundAway:
    return IsHalf ? KGPU::HFRNDAZr : KGPU::FRNDAZr;
  default:
    return 0;
  }
}

bool llvm::KGPUSelectConversionIntrinsic(KGPUFastISel &S, const CallInst &I,
                                         ResultFlags) {
  const auto [From, To] = getTypes(getCalledIntrinsic(&I));
  const unsigned Mode = getConstantArg(I, 2).getZExtValue() & 0xFF;
  const bool Saturate =
      !getConstantArg(I, 1).isZero() && MOVCVTInstrInfo::isSatAvail(From, To);
  const Register Src = S.getKGPURegForValue(I.getArgOperand(0)),
                 Dst = S.getKGPURegForValue(&I);
  if (Mode > RoundAway)
    return false;
  if (Mode == RoundNone && !Saturate &&
      S.getLegalType(I.getType()) ==
          S.getLegalType(I.getArgOperand(0)->getType())) {
    S.emitMove(Dst, Src);
    return true;
  }
  const uint64_t Mods =
      Mod::Default | RoundingMods[Mode] | (Saturate ? Mod::Sat : 0);
  if (From == To && (From == KGPU_DT_F16 || From == KGPU_DT_F32))
    S.emit(getRoundingOpcode(From == KGPU_DT_F16, Mode), Dst, {Src}, Mods);
  else
    S.emit(KGPU::CVTr, Dst, {Src, cvt(From, To)}, Mods);
  return true;
}

bool llvm::KGPUSelectRoundIntrinsic(KGPUFastISel &S, const CallInst &I,
                                    ResultFlags) {
  const unsigned Mode = getCalledIntrinsic(&I) == Intrinsic::kgpu_roundaz
                            ? RoundAway
                            : RoundToEven;
  S.emit(getRoundingOpcode(S.getLegalType(I.getType()) == MVT::f16, Mode),
         S.getKGPURegForValue(&I), {S.getKGPURegForValue(I.getArgOperand(0))},
         S.GetDefaultModsAndMakeUniform(I));
  return true;
}

/// Converts a float to a half that may be denormal.
bool llvm::KGPUHandleF2hpdIntrinsic(KGPUFastISel &S, const CallInst &I,
                                    ResultFlags) {
  KCLC_ASSERT(S.getLegalType(I.getType()) == MVT::f16 &&
              S.getLegalType(I.getArgOperand(0)->getType()) == MVT::f32 &&
              "Wrong data types in F2Hpd instructions");
  const unsigned Mode = getConstantArg(I, 1).getZExtValue() & 3;
  S.emit(
      KGPU::F2HPDr, S.getKGPURegForValue(&I),
      {S.getKGPURegForValue(I.getArgOperand(0)), cvt(KGPU_DT_F32, KGPU_DT_F16)},
      Mod::Default | RoundingMods[Mode]);
  return true;
}
