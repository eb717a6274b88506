//===- PhisAndAllocas.cpp - Select PHI nodes and allocas ------------------===//
//
// Allocas become stack objects, whose addresses are materialised in each block
// that needs them. A PHI node becomes one machine PHI for each of its
// registers, after all blocks have been selected. Incoming constants are
// materialised at the end of the predecessors.
//
//===----------------------------------------------------------------------===//

#include "CodeGen/Select/KGPUFastISel.h"
#include "Support/Recovery.h"
#include "llvm/CodeGen/MachineFrameInfo.h"

using namespace llvm;

void KGPUFastISel::registerStaticAlloc(const AllocaInst &Alloca) {
  auto *Count = dyn_cast<ConstantInt>(Alloca.getArraySize());
  // If SelectionDAGISel drives selection, it has created the stack objects.
  if (!Count || FuncInfo.StaticAllocaMap.count(&Alloca))
    return;
  Type *Ty = Alloca.getAllocatedType();
  uint64_t Size = Count->getZExtValue() * DL.getTypeAllocSize(Ty);
  Align Alignment = std::max(Alloca.getAlign(), DL.getPrefTypeAlign(Ty));
  FuncInfo.StaticAllocaMap[&Alloca] = MFI.CreateStackObject(
      std::max<uint64_t>(Size, 1), Alignment, /*isSpillSlot=*/false, &Alloca);
}

Register KGPUFastISel::TargetMaterializeAlloca(const AllocaInst &Alloca) {
  auto It = FuncInfo.StaticAllocaMap.find(&Alloca);
  KCLC_ASSERT(It != FuncInfo.StaticAllocaMap.end() &&
              "Need to investigate when and why this code is needed");
  return getFrameAddress(It->second);
}

void KGPUFastISel::SelectPHINodes(const BasicBlock &BB) {
  if (!isa<PHINode>(BB.front()))
    return;
  MachineBasicBlock &MBB = *FuncInfo.MBBMap[&BB];
  SmallVector<std::pair<const PHINode *, MachineInstr *>, 8> Phis;
  auto InsertPt = MBB.begin();
  for (const PHINode &Phi : BB.phis()) {
    if (Phi.use_empty())
      continue;
    Register Reg = getKGPURegForValue(&Phi);
    for (unsigned I = 0, E = getNumRegsForValue(&Phi); I != E; ++I) {
      MachineInstr *MI = BuildMI(MBB, InsertPt, Phi.getDebugLoc(),
                                 TII.get(TargetOpcode::PHI), Reg + I);
      if (!I)
        Phis.emplace_back(&Phi, MI);
    }
  }

  // An edge may occur twice in the IR, but a machine block lists each
  // predecessor once.
  for (MachineBasicBlock *Pred : MBB.predecessors()) {
    // Materialises constants before the terminators of the predecessor.
    auto End = Pred->getFirstTerminator();
    FuncInfo.MBB = Pred;
    FuncInfo.InsertPt = End;
    LocalValueMap.clear();
    setLastLocalValue(End == Pred->begin() ? nullptr : &*std::prev(End));
    for (auto &[Phi, First] : Phis) {
      Register Reg = getKGPURegForValue(
          Phi->getIncomingValueForBlock(Pred->getBasicBlock()));
      KCLC_ASSERT(Reg && "No register for an incoming value");
      // PHI nodes can't use constant registers.
      if (isConstReg(Reg))
        enforceGPR(Reg, getLegalType(Phi->getType()));
      auto MI = First->getIterator();
      for (unsigned I = 0, E = getNumRegsForValue(Phi); I != E; ++I, ++MI) {
        Register Incoming = next(Reg, I);
        // Uniforms of shaders and addresses of globals are in physical
        // registers.
        if (isConstReg(Incoming)) {
          Incoming =
              createResultReg(getRegClassFor(MI->getOperand(0).getReg()));
          emitMove(Incoming, next(Reg, I));
        }
        MachineInstrBuilder(*MF, &*MI).addReg(Incoming).addMBB(Pred);
      }
    }
  }
}
