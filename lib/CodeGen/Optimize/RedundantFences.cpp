//===- RedundantFences.cpp - Merge adjacent fences ------------------------===//
//
// Merges fences of the same address space if there are only other fences
// between them. A fence that orders reads and a fence that orders writes become
// a fence that orders both:
//
//     FENCEgr
//     FENCElr          FENCEg
//     FENCEgw     =>   FENCElr
//
//===----------------------------------------------------------------------===//

#include "CodeGen/Optimize/Folds.h"
#include "CodeGen/Target/KGPUInstrInfo.h"
#include "CodeGen/Target/ModifierWord.h"
#include "llvm/CodeGen/MachineFunction.h"

using namespace llvm;
using namespace llvm::KGPU;

namespace {

/// The opcodes for the fences of one memory, by the accesses that they order.
struct FenceFamily {
  unsigned Reads, Writes, Both;

  bool has(const MachineInstr &MI) const {
    return InstrKind(MI).is(Reads, Writes, Both);
  }
};

} // namespace

/// The fence of all memory always orders both reads and writes.
static constexpr FenceFamily Families[] = {{FENCEgr, FENCEgw, FENCEg},
                                           {FENCElr, FENCElw, FENCEl},
                                           {FENCE, FENCE, FENCE}};

static bool mergeFences(MachineBasicBlock &Block) {
  const TargetInstrInfo &TII =
      *Block.getParent()->getSubtarget().getInstrInfo();
  MachineInstr *Last[std::size(Families)] = {};
  bool Changed = false;
  for (MachineInstr &MI : make_early_inc_range(Block)) {
    if (MI.isDebugInstr())
      continue;
    const auto *Family =
        find_if(Families, [&](const FenceFamily &F) { return F.has(MI); });
    if (Family == std::end(Families)) {
      std::fill(std::begin(Last), std::end(Last), nullptr);
      continue;
    }
    MachineInstr *&Earlier = Last[Family - Families];
    if (!Earlier) {
      Earlier = &MI;
      continue;
    }
    if (Earlier->getOpcode() != MI.getOpcode())
      Earlier->setDesc(TII.get(Family->Both));
    KGPUInstrInfo::setModifierVal(*Earlier,
                                  KGPUInstrInfo::getModifierVal(*Earlier) |
                                      KGPUInstrInfo::getModifierVal(MI));
    MI.eraseFromParent();
    Changed = true;
  }
  return Changed;
}

bool KGPU::mergeFences(MachineFunction &MF) {
  bool Changed = false;
  for (MachineBasicBlock &Block : MF)
    Changed |= ::mergeFences(Block);
  return Changed;
}
