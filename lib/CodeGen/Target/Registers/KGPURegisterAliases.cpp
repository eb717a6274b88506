//===- KGPURegisterAliases.cpp - Registers that share storage -------------===//
//
// Component i of a full register file lies on the components 2i and 2i + 1 of
// the half file, as far as that reaches. The two pools of the pooled classes
// are files of their own.
//
//===----------------------------------------------------------------------===//

#include "CodeGen/Target/KGPUTargetMachine.h"

using namespace llvm;
using namespace llvm::KGPU;

namespace {
// The full registers of a file that have halves, and the first of these.
struct SharedFile {
  MCPhysReg FirstFull, LastFull, FirstHalf;

  unsigned numHalves() const { return 2 * (LastFull - FirstFull + 1); }
};
} // namespace

static constexpr SharedFile Uniform = {UR0_0, UR3_3, HUR0_0};
static constexpr SharedFile General = {R0_0, R23_3, HR0_0};
static constexpr SharedFile LowPool = {R0_0, R15_3, HR0_0};
static constexpr SharedFile HighPool = {R32_0, R39_3, HR32_0};

static MCRegister lowHalfIn(const SharedFile &File, MCRegister Full) {
  if (Full < File.FirstFull || Full > File.LastFull)
    return 0;
  return File.FirstHalf + 2 * (Full - File.FirstFull);
}

static MCRegister fullIn(const SharedFile &File, MCRegister Half) {
  if (Half < File.FirstHalf || Half >= File.FirstHalf + File.numHalves())
    return 0;
  return File.FirstFull + (Half - File.FirstHalf) / 2;
}

template <typename Find>
static MCRegister findShared(MCRegister Reg, bool Overlap, Find In) {
  if (MCRegister Found = In(Uniform, Reg))
    return Found;
  if (!Overlap)
    return 0;
  if (!KGPUThreadLocalGlobal::KGPURegisterEnablePGPR)
    return In(General, Reg);
  MCRegister Found = In(LowPool, Reg);
  return Found ? Found : In(HighPool, Reg);
}

MCRegister KGPURegisterInfo::getLowHalf(MCRegister Full, bool Overlap) {
  return findShared(Full, Overlap, lowHalfIn);
}

MCRegister KGPURegisterInfo::getFullAround(MCRegister Half, bool Overlap) {
  return findShared(Half, Overlap, fullIn);
}

bool KGPURegisterInfo::getGPRAliasRegisters(SmallVectorImpl<MCPhysReg> &Out,
                                            MCRegister Reg, bool Overlap,
                                            bool NoSuperRegister) {
  if (MCRegister Low = getLowHalf(Reg, Overlap)) {
    Out.push_back(Low);
    Out.push_back(Low + 1);
  } else if (MCRegister Full = getFullAround(Reg, Overlap)) {
    if (!NoSuperRegister)
      Out.push_back(Full);
  }
  return !Out.empty();
}

void KGPURegisterInfo::getRegAliasSet(SmallVectorImpl<RegAlias> &Out,
                                      const KGPUTargetMachine &TM,
                                      MCRegister Reg) {
  bool Overlap = TM.getRegFileMode() == RegFile_SinglePool;
  if (MCRegister Low = getLowHalf(Reg, Overlap)) {
    Out.push_back({Low, RegAlias::LowHalf});
    Out.push_back({Low + 1, RegAlias::HighHalf});
  } else if (MCRegister Full = getFullAround(Reg, Overlap)) {
    bool IsLow = getLowHalf(Full, Overlap) == Reg;
    Out.push_back({Full, RegAlias::NotAPart,
                   IsLow ? RegAlias::LowHalf : RegAlias::HighHalf});
  }
}

bool KGPURegisterInfo::areOverlappingRegs(MCRegister A, MCRegister B) {
  auto Contains = [](MCRegister Full, MCRegister Half) {
    return getFullAround(Half, /*Overlap=*/true) == Full;
  };
  return A == B || Contains(A, B) || Contains(B, A);
}
