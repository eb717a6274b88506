//===- KGPURegisterAliases.cpp - Aliases of full and half registers -------===//
//
// Implements the queries of KGPURegisterInfo for registers that share their
// storage: component i of the full registers has components 2i and 2i + 1 of
// the half registers as its halves. Uniform registers always do, up to u3.
// General registers only do in the mode "single pool", up to r23. There are no
// half registers for those after them.
//
//===----------------------------------------------------------------------===//

#include "CodeGen/Target/KGPUTargetMachine.h"

using namespace llvm;
using namespace llvm::KGPU;

using RegAlias = KGPURegisterInfo::RegAlias;

namespace {

// The full registers of a file that have halves, and the first half register.
struct SharedFile {
  MCPhysReg FirstFull, LastFull, FirstHalf;
};

/// The aliases of each register: both halves of a full one, or the full
/// register that contains a half one. Constant registers, which have the
/// highest numbers, have no aliases.
class SharedRegisters {
public:
  template <typename... Files> constexpr SharedRegisters(Files... All) {
    (add(All), ...);
  }

  ArrayRef<RegAlias> find(MCRegister Reg) const {
    if (Reg >= XC0_0)
      return {};
    const RegAlias *First = Aliases[Reg];
    return {First, size_t(First[0].Reg != 0) + size_t(First[1].Reg != 0)};
  }

private:
  constexpr void add(SharedFile File) {
    MCPhysReg Low = File.FirstHalf;
    for (MCPhysReg Full = File.FirstFull; Full <= File.LastFull; ++Full) {
      const MCPhysReg High = Low + 1;
      Aliases[Full][0].Reg = Low;
      Aliases[Full][1].Reg = High;
      Aliases[Low][0] = {Full, RegAlias::LowHalf};
      Aliases[High][0] = {Full, RegAlias::HighHalf};
      Low += 2;
    }
  }

  RegAlias Aliases[XC0_0][2] = {};
};

} // namespace

static constexpr SharedFile Uniform = {UR0_0, UR3_3, HUR0_0};
static constexpr SharedFile General = {R0_0, R23_3, HR0_0};
static constexpr SharedRegisters InSplitFiles(Uniform),
    InSinglePool(Uniform, General);

static ArrayRef<RegAlias> findAliases(MCRegister Reg, bool Overlap) {
  return (Overlap ? InSinglePool : InSplitFiles).find(Reg);
}

MCRegister KGPURegisterInfo::getLowHalf(MCRegister Full, bool Overlap) {
  const ArrayRef<RegAlias> Aliases = findAliases(Full, Overlap);
  return Aliases.size() == 2 ? Aliases.front().Reg : 0;
}

MCRegister KGPURegisterInfo::getContainingFullReg(MCRegister Half,
                                                  bool Overlap) {
  const ArrayRef<RegAlias> Aliases = findAliases(Half, Overlap);
  return Aliases.size() == 1 ? Aliases.front().Reg : 0;
}

bool KGPURegisterInfo::getGPRAliasRegisters(SmallVectorImpl<MCPhysReg> &Out,
                                            MCRegister Reg, bool Overlap,
                                            bool NoSuperRegister) {
  const ArrayRef<RegAlias> Aliases = findAliases(Reg, Overlap);
  if (!NoSuperRegister || Aliases.size() == 2)
    for (RegAlias A : Aliases)
      Out.push_back(A.Reg);
  return !Out.empty();
}

ArrayRef<RegAlias> KGPURegisterInfo::getRegAliasSet(const KGPUTargetMachine &TM,
                                                    MCRegister Reg) {
  return findAliases(Reg, TM.getRegFileMode() == RegFile_SinglePool);
}

bool KGPURegisterInfo::areOverlappingRegs(MCRegister A, MCRegister B) {
  auto Contains = [](MCRegister Full, MCRegister Half) {
    return getContainingFullReg(Half, /*Overlap=*/true) == Full;
  };
  return A == B || Contains(A, B) || Contains(B, A);
}
