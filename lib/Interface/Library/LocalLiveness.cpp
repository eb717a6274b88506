//===- LocalLiveness.cpp - Where registers live that keep to a block ------===//
//
// Most registers are written once, and read in the same block only. Nobody has
// to search the function for the values that reach a reader then. The linker
// sends the infrastructure here with each register first.
//
//===----------------------------------------------------------------------===//

#include "llvm/CodeGen/LiveIntervalCalc.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"

using namespace llvm;

#define CALCULATE(PREFIX)                                                      \
  PREFIX##_ZN4llvm16LiveIntervalCalc9calculateERNS_12LiveIntervalEb

extern "C" void CALCULATE(__real_)(LiveIntervalCalc *Calc, LiveInterval &LI,
                                   bool TracksParts);

namespace {
/// Names what subclasses may ask.
struct Questions : LiveIntervalCalc {
  using LiveRangeCalc::getIndexes;
  using LiveRangeCalc::getRegInfo;
  using LiveRangeCalc::getVNAlloc;
};
} // namespace

/// The last place where somebody reads the value that \p Def writes at
/// \p Start. Invalid if that may be outside of its block, or before it.
static SlotIndex findEnd(const MachineRegisterInfo &MRI,
                         const SlotIndexes &Indexes, const MachineOperand &Def,
                         SlotIndex Start) {
  const MachineBasicBlock *Block = Def.getParent()->getParent();
  SlotIndex End = Start.getDeadSlot();
  for (MachineOperand &Use : MRI.use_nodbg_operands(Def.getReg())) {
    const MachineInstr &Reader = *Use.getParent();
    if (Reader.getParent() != Block || Reader.isPHI() || Use.isTied())
      return SlotIndex();
    // Others put the marks back when registers are allocated.
    Use.setIsKill(false);
    if (!Use.readsReg())
      continue;
    const SlotIndex Place = Indexes.getInstructionIndex(Reader).getRegSlot();
    if (Place <= Start)
      return SlotIndex();
    End = std::max(End, Place);
  }
  return End;
}

extern "C" void CALCULATE(__wrap_)(LiveIntervalCalc *Calc, LiveInterval &LI,
                                   bool TracksParts) {
  const MachineRegisterInfo &MRI = *(Calc->*&Questions::getRegInfo)();
  const SlotIndexes &Indexes = *(Calc->*&Questions::getIndexes)();
  const MachineOperand *Def = MRI.getOneDef(LI.reg());
  if (Def && !TracksParts) {
    const SlotIndex Start = Indexes.getInstructionIndex(*Def->getParent())
                                .getRegSlot(Def->isEarlyClobber());
    if (const SlotIndex End = findEnd(MRI, Indexes, *Def, Start);
        End.isValid()) {
      VNInfo *Value =
          LI.getNextValue(Start, *(Calc->*&Questions::getVNAlloc)());
      LI.segments.push_back({Start, End, Value});
      return;
    }
  }
  CALCULATE(__real_)(Calc, LI, TracksParts);
}
