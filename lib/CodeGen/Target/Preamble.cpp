//===- Preamble.cpp - Finding and making preambles ------------------------===//

#include "CodeGen/Target/Preamble.h"
#include "CodeGen/Target/KGPUTargetMachine.h"
#include "IR/KGPUIntrinsics.h"
#include "Support/Recovery.h"
#include "llvm/CodeGen/MachineInstrBuilder.h"
#include "llvm/CodeGen/MachineModuleInfo.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Instructions.h"

using namespace llvm;

// The blocks end up in the order Start, End, Main. Start branches to Main only for fibers that
// skip the preamble and otherwise falls through to End, which falls through to Main, so a block
// put between them would need explicit branches.
MachineBasicBlock *KGPU::createPreambleSection(MachineFunction &MF) {
  const TargetInstrInfo &TII = *MF.getSubtarget().getInstrInfo();
  MachineBasicBlock &Main = MF.front();
  KCLC_ASSERT(!Main.empty() && "nothing follows the preamble");
  DebugLoc DL = Main.front().getDebugLoc();
  MachineBasicBlock *Start = MF.CreateMachineBasicBlock(),
                    *End = MF.CreateMachineBasicBlock();
  // push_front() places each block before the earlier ones, so End has to go in first. Main was
  // taken from MF.front() before this and remains the old entry block.
  MF.push_front(End);
  MF.push_front(Start);
  // All fibers but one go to the main body at once.
  for (unsigned Opcode : {SHPS, GETONE})
    BuildMI(Start, DL, TII.get(Opcode)).addMBB(&Main).addImm(Mod::Default);
  BuildMI(End, DL, TII.get(SHPE)).addImm(Mod::Default);
  Start->addSuccessor(End);
  Start->addSuccessor(&Main);
  End->addSuccessor(&Main);
  KGPUTargetMachine::get(MF).setPreambleLastBlock(MF, End);
  return End;
}

// Walks the blocks in layout order, not along control flow, and stops at the first end call. A
// begin call without an end gives two nulls.
std::pair<CallInst *, CallInst *> KGPU::findPreambleSection(const Function &F) {
  const CallInst *Begin = nullptr;
  for (const Instruction &I : instructions(F))
    switch (getIntrinsicID(I)) {
    case Intrinsic::kgpu_preamble_begin:
      Begin = cast<CallInst>(&I);
      break;
    case Intrinsic::kgpu_preamble_end:
      KCLC_ASSERT(Begin && "a preamble ends before it begins");
      return {const_cast<CallInst *>(Begin),
              const_cast<CallInst *>(cast<CallInst>(&I))};
    }
  return {nullptr, nullptr};
}

void KGPU::findFakePreambleSection(const Function &F,
                                   SmallVectorImpl<BasicBlock *> &Blocks) {
  const CallInst *End = findPreambleSection(F).second;
  if (!End)
    return;
  for (auto BB = std::next(End->getParent()->getIterator()); BB != F.end();
       ++BB) {
    unsigned First = getIntrinsicID(BB->front());
    // An empty list marks the first candidate, so callers have to pass Blocks empty or this test
    // is skipped.
    if (Blocks.empty() && First != Intrinsic::kgpu_fake_preamble_begin)
      return;
    Blocks.push_back(const_cast<BasicBlock *>(&*BB));
    // The block with the end marker is included. Without such a block, everything up to the end of
    // the function is appended.
    if (First == Intrinsic::kgpu_fake_preamble_end)
      return;
  }
}

bool KGPU::hasPixLodEnabled(const Module &M, const MachineModuleInfo &MMI) {
  for (const Function &F : M) {
    const MachineFunction *MF = MMI.getMachineFunction(F);
    if (!MF)
      continue;
    const KGPUTargetMachine &TM = KGPUTargetMachine::get(*MF);
    for (const MachineBasicBlock &MBB : *MF) {
      // Without EnableEarlyPreamble, texture accesses in preambles count too.
      if (TM.CompileOpts.EnableEarlyPreamble && TM.isInPreamble(MBB))
        continue;
      bool PerPixel;
      if (any_of(MBB, [&](const MachineInstr &MI) {
            return TEXInstrInfo::isLodEnableTexture(MI, PerPixel);
          }))
        return true;
    }
  }
  return false;
}
