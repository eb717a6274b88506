//===- KGPURegisterUsage.cpp - Used and free registers --------------------===//
//
// Functions of KGPURegisterInfo that determine which physical registers a
// function uses after register allocation: the highest one, which limits
// occupancy, and unused ones, which late passes need as temporaries.
//
//===----------------------------------------------------------------------===//

#include "Chip/Occupancy.h"
#include "CodeGen/Target/KGPUTargetMachine.h"
#include "CodeGen/Target/Registers/RegisterBudget.h"
#include "llvm/CodeGen/MachineFrameInfo.h"
#include "llvm/CodeGen/MachineFunction.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"

using namespace llvm;

// Relies on the operands that name physical registers, so virtual ones don't count if this runs
// too early. The footprint of a class feeds the total in vec4 registers, which
// findFreePhyResWithCompute() checks before it lets findFreePhyRes() search. A search marks
// nothing: it finds the same registers again until the caller uses or reserves them.
unsigned KGPURegisterInfo::getGPRFootPrint(const MachineFunction &MF,
                                           const TargetRegisterClass *RC) {
  // Gaps below the last used register count, too: with only the first and the tenth in use, the
  // result is 10.
  for (unsigned I = RC->getNumRegs(); I > 0; --I)
    if (MF.getRegInfo().isPhysRegUsed(RC->getRegister(I - 1)))
      return I;
  return 0;
}

unsigned KGPURegisterInfo::getGPRFootPrint(const MachineFunction &MF,
                                           bool SinglePool) {
  unsigned Full = getGPRFootPrint(MF, &KGPU::FullRCRegClass);
  // A frame with several objects may need another register for addresses.
  if (Full && MF.getFrameInfo().getNumObjects() >= 2)
    ++Full;
  // Eight half components fill one vec4 register. 9 full and 9 half registers give 3 and 2 quads:
  // 3 in a single pool, 5 in separate ones.
  unsigned FullQuads = divideCeil(Full, 4);
  unsigned HalfQuads =
      divideCeil(getGPRFootPrint(MF, &KGPU::HalfRCRegClass), 8);
  return SinglePool ? std::max(FullQuads, HalfQuads) : FullQuads + HalfQuads;
}

bool KGPURegisterInfo::findFreePhyRes(SmallVectorImpl<MCPhysReg> &Out,
                                      const MachineFunction &MF,
                                      const TargetRegisterClass *RC,
                                      unsigned Count) const {
  const MachineRegisterInfo &MRI = MF.getRegInfo();
  BitVector Reserved = getReservedRegs(MF);
  bool Overlap =
      KGPUTargetMachine::get(MF).getRegFileMode() == KGPU::RegFile_SinglePool;
  for (MCPhysReg Reg : *RC) {
    // Registers that Out has on entry count towards Count. If the class runs out, those found so
    // far stay in Out.
    if (Out.size() >= Count)
      break;
    SmallVector<MCPhysReg, 2> Aliases;
    // The generated tables don't know about shared storage, so a register is free only if its
    // halves, or the full register around it, are unused as well.
    getGPRAliasRegisters(Aliases, Reg, Overlap);
    Aliases.push_back(Reg);
    if (none_of(Aliases, [&](MCPhysReg Alias) {
          return Reserved.test(Alias) || MRI.isPhysRegUsed(Alias);
        }))
      Out.push_back(Reg);
  }
  return Out.size() >= Count;
}

bool KGPURegisterInfo::findFreePhyResWithCompute(
    SmallVectorImpl<MCPhysReg> &Out, const MachineFunction &MF,
    const TargetRegisterClass *RC, unsigned Count, bool SinglePool) const {
  const KGPUTargetMachine &TM = KGPUTargetMachine::get(MF);
  auto [X, Y, Z] = TM.Kernels.get_reqd_work_group_size(MF);
  // A size of 0 skips the check, and a footprint equal to the limit passes.
  if (TM.CompileOpts.Program.Shader == Shader_Kernel && X * Y * Z != 0 &&
      KGPU::getThreadGPRLimit(X * Y * Z,
                              /*AllowReuse=*/KGPU::getMaxQuadsWithoutReuse(
                                  MF)) < getGPRFootPrint(MF, SinglePool))
    return false;
  return findFreePhyRes(Out, MF, RC, Count);
}

MCRegister
KGPURegisterInfo::obtianFreeReg(const MachineFunction &MF,
                                const TargetRegisterClass *RC) const {
  SmallVector<MCPhysReg, 1> Free;
  return findFreePhyRes(Free, MF, RC, 1) ? Free.front() : MCPhysReg(0);
}
