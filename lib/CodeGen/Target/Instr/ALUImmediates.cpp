//===- ALUImmediates.cpp - Immediates of ALU instructions -----------------===//

#include "CodeGen/Target/Instr/ALUImmediates.h"
#include "Chip/TargetFeatures.h"
#include "CodeGen/Target/Instr/Classes/ALUInstrInfo.h"
#include "llvm/ADT/APFloat.h"
#include "llvm/ADT/STLExtras.h"
#include "llvm/Support/MathExtras.h"

using namespace llvm;

static const struct {
  uint32_t Float;
  uint16_t Half, OtherHalf;
} NamedConstants[] = {
    {0x00000000, 0x0000, 0x0000}, // 0
    {0x3F000000, 0x3800, 0x3800}, // 0.5
    {0x3F800000, 0x3C00, 0x3C00}, // 1
    {0x40000000, 0x4000, 0x4000}, // 2
    {0x402DF854, 0x4170, 0x4170}, // e
    {0x40490FDB, 0x4248, 0x4248}, // pi
    {0x3EA2F983, 0x3518, 0x3518}, // 1/pi
    {0x3F317218, 0x398C, 0x398C}, // ln 2
    {0x3FB8AA3B, 0x3DC5, 0x3DC4}, // log2 e, rounded up or down
    {0x3E9A209B, 0x34D1, 0x34D1}, // log10 2
    {0x40549A78, 0x42A5, 0x42A5}, // log2 10
    {0x40800000, 0x4400, 0x4400}, // 4
};

Optional<unsigned> KGPU::getNamedConstant(const APFloat &Value) {
  const bool IsHalf = &Value.getSemantics() == &APFloat::IEEEhalf();
  if (!IsHalf && &Value.getSemantics() != &APFloat::IEEEsingle())
    return None;
  const uint64_t Bits = abs(Value).bitcastToAPInt().getZExtValue();
  const auto *Found = find_if(NamedConstants, [&](const auto &Constant) {
    return IsHalf ? Bits == Constant.Half || Bits == Constant.OtherHalf
                  : Bits == Constant.Float;
  });
  if (Found == std::end(NamedConstants))
    return None;
  return Found - NamedConstants;
}

bool KGPU::hasNarrowImmediates(InstrKind K) {
  return getTargetFeatureFlag(KF_ALU3_SIGNED_IMMEDIATE) &&
         K.hasAny(ALU3::Mad | ALU3::Select | ALU3::Sad);
}

bool KGPU::isLegalImmediate(InstrKind K, int64_t Value) {
  return hasNarrowImmediates(K) ? isInt<8>(Value)
                                : isInt<AluImmBits + 1>(Value);
}
