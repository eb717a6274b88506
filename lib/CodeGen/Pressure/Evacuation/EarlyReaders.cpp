//===- EarlyReaders.cpp - Sums in front of a crowd ------------------------===//

#include "CodeGen/Pressure/Evacuation/EarlyReaders.h"
#include "CodeGen/Pressure/Evacuation/Computation.h"
#include "CodeGen/Pressure/Evacuation/HotSpans.h"
#include "CodeGen/Target/Registers/KGPURegisterInfo.h"
#include "llvm/ADT/SetVector.h"
#include "llvm/CodeGen/MachineDominators.h"
#include "llvm/CodeGen/MachineLoopInfo.h"
#include "llvm/CodeGen/MachinePostDominators.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"

using namespace llvm;
using namespace llvm::KGPU;

namespace {

class EarlyReaders {
public:
  EarlyReaders(const HotSpan &Span, const FlowOfFunction &Flow)
      : Span(Span), Flow(Flow),
        First(find_if(*Span.Block, [&](const MachineInstr &MI) {
          return Span.Instrs.count(&MI);
        })) {}
  unsigned hoist();

private:
  bool isInFront(const MachineInstr &MI) const {
    return &MI != &*First && Flow.Dominators.dominates(&MI, &*First);
  }
  bool isAvailable(const MachineOperand &MO) const;
  bool isFreedBy(const MachineInstr &MI, Register Reg) const;
  void consider(MachineInstr &MI);

  const HotSpan &Span;
  const FlowOfFunction &Flow;
  const MachineBasicBlock::iterator First;
  SmallSetVector<MachineInstr *, 32> Chosen; ///< in their order
  int Freed = 0;                             ///< registers across the span
};

} // namespace

/// Whether the operand is there in front of the span.
bool EarlyReaders::isAvailable(const MachineOperand &MO) const {
  if (!MO.isReg() || MO.isDef())
    return true;
  if (!MO.getReg().isVirtual())
    return MO.getReg() >= XC0_0 ||
           KGPURegisterInfo::isNullOrDummyReg(MO.getReg());
  MachineInstr *Definition = Flow.MRI.getUniqueVRegDef(MO.getReg());
  return Definition && (Chosen.contains(Definition) || isInFront(*Definition));
}

/// Whether nobody needs \p Reg in the span or behind it once \p MI has moved.
bool EarlyReaders::isFreedBy(const MachineInstr &MI, Register Reg) const {
  return isGeneralRegister(Flow.MRI, Reg) &&
         all_of(Flow.MRI.use_nodbg_instructions(Reg), [&](MachineInstr &User) {
           return &User == &MI || Chosen.contains(&User) || isInFront(User);
         });
}

void EarlyReaders::consider(MachineInstr &MI) {
  if (!MI.getNumOperands() || !MI.getOperand(0).isReg() ||
      findComputation(Flow.MRI, MI.getOperand(0).getReg()) != &MI ||
      !all_of(MI.operands(),
              [&](const MachineOperand &MO) { return isAvailable(MO); }))
    return;
  SmallSet<Register, 4> Operands;
  for (const MachineOperand &MO : MI.explicit_uses())
    if (MO.isReg() && isFreedBy(MI, MO.getReg()))
      Operands.insert(MO.getReg());
  if (Operands.empty())
    return;
  Chosen.insert(&MI);
  Freed += Operands.size() - 1;
}

unsigned EarlyReaders::hoist() {
  bool IsBehind = false;
  for (MachineInstr &MI : *Span.Block)
    if (Span.Instrs.count(&MI))
      IsBehind = true;
    else if (IsBehind)
      consider(MI);
  // Nothing runs more often than before, and nothing where it did not.
  for (MachineDomTreeNode *Node :
       depth_first(Flow.Dominators.getNode(Span.Block)))
    if (MachineBasicBlock *Block = Node->getBlock();
        Block != Span.Block &&
        Flow.PostDominators.dominates(Block, Span.Block) &&
        Flow.Loops.getLoopFor(Block) == Flow.Loops.getLoopFor(Span.Block))
      for (MachineInstr &MI : *Block)
        consider(MI);
  if (Freed <= 0)
    return 0;
  for (MachineInstr *MI : Chosen) {
    for (const MachineOperand &MO : MI->explicit_uses())
      if (MO.isReg() && MO.getReg().isVirtual())
        Flow.MRI.clearKillFlags(MO.getReg());
    MI->moveBefore(&*First);
  }
  return Chosen.size();
}

unsigned KGPU::hoistReaders(const HotSpan &Span, const FlowOfFunction &Flow) {
  return EarlyReaders(Span, Flow).hoist();
}
