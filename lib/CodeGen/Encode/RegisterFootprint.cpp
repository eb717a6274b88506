//===- RegisterFootprint.cpp - Count the registers of a program -----------===//

#include "CodeGen/Encode/RegisterFootprint.h"
#include "CodeGen/Target/Registers/KGPURegisterInfo.h"
#include "Formats/InstructionWord.h"

using namespace llvm;
using RegisterNumber::FirstUniform;

/// The first component of the high pool.
constexpr unsigned HighPool = 128;

void KGPURegisterFootprint::addFull(unsigned Number,
                                    const TargetRegisterClass *RC) {
  if (Number >= FirstUniform) {
    KCLC_ASSERT(RC && "Must have TRC when counting u/sGPRs");
    Number -= FirstUniform;
    if (RC == &KGPU::UGPRCRegClass) {
      UniformRegisters = std::max(UniformRegisters, Number / 4 + 1);
      return;
    }
  }
  if (!SplitPools)
    Full.add(Number);
  else if (Number >= HighPool)
    FullHigh.add(Number - HighPool);
  else
    FullLow.add(Number);
}

void KGPURegisterFootprint::addHalf(unsigned Number,
                                    const TargetRegisterClass *RC) {
  if (Number >= FirstUniform) {
    KCLC_ASSERT(RC == &KGPU::HUGPRCRegClass && "sGPRs are never half regs!");
    // Two half components share a full one.
    UniformRegisters =
        std::max(UniformRegisters, (Number - FirstUniform) / 8 + 1);
  } else if (!SplitPools) {
    Half.add(Number);
  } else if (Number >= HighPool) {
    HalfHigh.add(Number - HighPool);
  } else {
    HalfLow.add(Number);
  }
}

void KGPURegisterFootprint::merge(const KGPURegisterFootprint &Other) {
  Full.merge(Other.Full);
  Half.merge(Other.Half);
  FullLow.merge(Other.FullLow);
  HalfLow.merge(Other.HalfLow);
  FullHigh.merge(Other.FullHigh);
  HalfHigh.merge(Other.HalfHigh);
  UniformRegisters = std::max(UniformRegisters, Other.UniformRegisters);
}

unsigned KGPURegisterFootprint::getFullRegisters() const {
  if (!SplitPools)
    return Full.registers();
  return std::max({1u, FullLow.registers(), (HalfLow.registers() + 1) / 2});
}
unsigned KGPURegisterFootprint::getHalfRegisters() const {
  if (!SplitPools)
    return Half.registers();
  return std::max({1u, FullHigh.registers(), (HalfHigh.registers() + 1) / 2});
}
unsigned KGPURegisterFootprint::getFullComponents() const {
  if (!SplitPools)
    return Full.Components;
  return std::max(FullLow.Components, (HalfLow.Components + 2) / 2);
}
unsigned KGPURegisterFootprint::getHalfComponents() const {
  if (!SplitPools)
    return Half.Components;
  return std::max(FullHigh.Components, (HalfHigh.Components + 2) / 2);
}
