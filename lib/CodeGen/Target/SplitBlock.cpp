//===- SplitBlock.cpp - Two blocks out of one -----------------------------===//

#include "CodeGen/Target/SplitBlock.h"
#include "llvm/CodeGen/LivePhysRegs.h"
#include "llvm/CodeGen/MachineFunction.h"

using namespace llvm;

MachineBasicBlock &KGPU::splitBefore(MachineInstr &MI) {
  MachineBasicBlock &MBB = *MI.getParent();
  MachineFunction &MF = *MBB.getParent();
  MachineBasicBlock &Rest = *MF.CreateMachineBasicBlock(MBB.getBasicBlock());
  MF.insert(std::next(MBB.getIterator()), &Rest);
  Rest.splice(Rest.end(), &MBB, MI.getIterator(), MBB.end());
  Rest.transferSuccessorsAndUpdatePHIs(&MBB);
  MBB.addSuccessor(&Rest);
  LivePhysRegs Live;
  computeAndAddLiveIns(Live, Rest);
  return Rest;
}
