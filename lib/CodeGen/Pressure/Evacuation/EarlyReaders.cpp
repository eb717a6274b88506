//===- EarlyReaders.cpp - Sums in front of a crowd (live ranges) ----------===//

#include "CodeGen/Pressure/Evacuation/EarlyReaders.h"
#include "CodeGen/Pressure/Evacuation/ClusterStrategy.h"
#include "CodeGen/Pressure/Evacuation/Computation.h"
#include "CodeGen/Pressure/Evacuation/HotSpans.h"
#include "CodeGen/Target/Registers/KGPURegisterInfo.h"
#include "llvm/ADT/IntEqClasses.h"
#include "llvm/ADT/SetVector.h"
#include "llvm/CodeGen/MachineDominators.h"
#include "llvm/CodeGen/MachineLoopInfo.h"
#include "llvm/CodeGen/MachinePostDominators.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"

using namespace llvm;
using namespace llvm::KGPU;

namespace {

/// Instructions that move together, in their order.
using Cluster = SmallSetVector<MachineInstr *, 16>;

class EarlyReaders {
public:
  EarlyReaders(const HotSpan &Span, const FlowOfFunction &Flow)
      : Span(Span), Flow(Flow),
        First(
            // PHIs stay together.
            Span.Block->SkipPHIsAndLabels(
                find_if(*Span.Block, [&](const MachineInstr &MI) {
                  return Span.Instrs.count(&MI);
                }))) {}
  unsigned hoist(bool OnlyOne);

private:
  bool isInFront(const MachineInstr &MI) const {
    return &MI != &*First && Flow.Dominators.dominates(&MI, &*First);
  }
  bool isAvailable(const MachineOperand &MO, const Cluster &Others) const;
  bool isFreed(Register Reg, const Cluster &C) const;
  bool isNeededBehind(const MachineInstr &MI, const Cluster &C) const;
  int getSaving(const Cluster &C) const;
  void backOut(Cluster &C) const;
  void consider(MachineInstr &MI);
  std::vector<Cluster> findClusters() const;
  unsigned move(Cluster &C);

  const HotSpan &Span;
  const FlowOfFunction &Flow;
  const MachineBasicBlock::iterator First;
  Cluster Able; ///< all that could move
};

} // namespace

/// Whether the operand is there in front of the span, if \p Others are.
bool EarlyReaders::isAvailable(const MachineOperand &MO,
                               const Cluster &Others) const {
  if (!MO.isReg() || MO.isDef())
    return true;
  if (!MO.getReg().isVirtual())
    return MO.getReg() >= XC0_0 ||
           KGPURegisterInfo::isNullOrDummyReg(MO.getReg());
  MachineInstr *Definition = Flow.MRI.getUniqueVRegDef(MO.getReg());
  return Definition && (Others.contains(Definition) || isInFront(*Definition));
}

void EarlyReaders::consider(MachineInstr &MI) {
  if (MI.getNumOperands() && MI.getOperand(0).isReg() &&
      findComputation(Flow.MRI, MI.getOperand(0).getReg()) == &MI &&
      all_of(MI.operands(),
             [&](const MachineOperand &MO) { return isAvailable(MO, Able); }))
    Able.insert(&MI);
}

//===----------------------------------------------------------------------===//
// What it saves
//===----------------------------------------------------------------------===//

/// Whether \p Reg crosses the span, and no longer does once \p C has moved.
bool EarlyReaders::isFreed(Register Reg, const Cluster &C) const {
  return isGeneralRegister(Flow.MRI, Reg) &&
         !C.contains(Flow.MRI.getUniqueVRegDef(Reg)) &&
         all_of(Flow.MRI.use_nodbg_instructions(Reg), [&](MachineInstr &User) {
           return C.contains(&User) || isInFront(User);
         });
}

/// Whether the result of \p MI has to cross the span for others than \p C.
bool EarlyReaders::isNeededBehind(const MachineInstr &MI,
                                  const Cluster &C) const {
  return any_of(Flow.MRI.use_nodbg_instructions(MI.getOperand(0).getReg()),
                [&](MachineInstr &User) { return !C.contains(&User); });
}

/// The registers that fewer values take in the span.
int EarlyReaders::getSaving(const Cluster &C) const {
  SmallSet<Register, 16> Freed;
  int Needed = 0;
  for (const MachineInstr *MI : C) {
    Needed += isNeededBehind(*MI, C);
    for (const MachineOperand &MO : MI->explicit_uses())
      if (MO.isReg() && isFreed(MO.getReg(), C))
        Freed.insert(MO.getReg());
  }
  return int(Freed.size()) - Needed;
}

/// Leaves those behind the span that cost a register there and free none.
void EarlyReaders::backOut(Cluster &C) const {
  SmallVector<MachineInstr *, 16> Members(C.begin(), C.end());
  for (MachineInstr *MI : reverse(Members)) {
    const bool HasReaders =
        any_of(Flow.MRI.use_nodbg_instructions(MI->getOperand(0).getReg()),
               [&](MachineInstr &User) { return C.contains(&User); });
    if (!HasReaders && none_of(MI->explicit_uses(), [&](auto &MO) {
          return MO.isReg() && isFreed(MO.getReg(), C);
        }))
      C.remove(MI);
  }
}

//===----------------------------------------------------------------------===//
// Clusters
//===----------------------------------------------------------------------===//

/// Those that read the same values or each other, or everyone alone.
std::vector<Cluster> EarlyReaders::findClusters() const {
  IntEqClasses Classes(Able.size());
  DenseMap<Register, unsigned> Related;
  for (unsigned N = 0; N != Able.size() && joinsRelatedReaders(); ++N)
    for (const MachineOperand &MO : Able[N]->explicit_operands())
      if (MO.isReg() && isGeneralRegister(Flow.MRI, MO.getReg()))
        Classes.join(N, Related.try_emplace(MO.getReg(), N).first->second);
  Classes.compress();
  std::vector<Cluster> Clusters(Classes.getNumClasses());
  for (unsigned N = 0; N != Able.size(); ++N)
    Clusters[Classes[N]].insert(Able[N]);
  return Clusters;
}

/// Moves \p C in front of the span if that pays; returns its length then.
unsigned EarlyReaders::move(Cluster &C) {
  if (comparesCosts()) {
    if (leavesCostlyReaders())
      backOut(C);
    if (getSaving(C) <= 0)
      return 0;
  }
  // It may read what has stayed behind.
  if (any_of(C, [&](const MachineInstr *MI) {
        return any_of(MI->operands(), [&](const MachineOperand &MO) {
          return !isAvailable(MO, C);
        });
      }))
    return 0;
  for (MachineInstr *MI : C) {
    for (const MachineOperand &MO : MI->explicit_uses())
      if (MO.isReg() && MO.getReg().isVirtual())
        Flow.MRI.clearKillFlags(MO.getReg());
    MI->moveBefore(&*First);
  }
  return C.size();
}

unsigned EarlyReaders::hoist(bool OnlyOne) {
  if (First == Span.Block->end())
    return 0;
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
  unsigned Moved = 0;
  for (Cluster &C : findClusters())
    if (!Moved || !OnlyOne)
      Moved += move(C);
  return Moved;
}

unsigned KGPU::hoistReaders(const HotSpan &Span, const FlowOfFunction &Flow,
                            bool OnlyOne) {
  return EarlyReaders(Span, Flow).hoist(OnlyOne);
}
