//===- StackAccesses.cpp - Spill code side by side ------------------------===//

#include "CodeGen/RegAlloc/Rewrite/StackAccesses.h"
#include "CodeGen/Target/KGPUInstrInfo.h"
#include "llvm/ADT/SmallPtrSet.h"
#include "llvm/CodeGen/MachineBasicBlock.h"

using namespace llvm;

namespace {
/// The registers that an access moves.
struct DataRange {
  unsigned First = 0, End = 0;

  bool overlaps(const MachineInstr &MI) const {
    return any_of(MI.operands(), [this](const MachineOperand &MO) {
      return MO.isReg() && MO.getReg() >= First && MO.getReg() < End;
    });
  }
};
} // namespace

static Optional<DataRange> getDataRange(const MachineInstr &MI) {
  const bool IsLoad = InstrKind(MI).is(KGPU::FLOADp, KGPU::ILOADp);
  if (!IsLoad && !InstrKind(MI).is(KGPU::FSTOREp, KGPU::ISTOREp))
    return None;
  if (!MI.getOperand(IsLoad ? 1 : 0).isFI())
    return None;
  const unsigned First = MI.getOperand(IsLoad ? 0 : 2).getReg();
  return DataRange{First, First + LDSTInstrInfo::getDataLength(MI)};
}

/// The next instruction on the path from \p MI that does the same, if \p MI may
/// go there.
template <typename Iterator>
static MachineInstr *findPartner(const MachineInstr &MI, const DataRange &Data,
                                 Iterator I, Iterator End) {
  for (; I != End; ++I) {
    if (I->getOpcode() == MI.getOpcode())
      return &*I;
    if (I->isCall() || Data.overlaps(*I) || I->definesRegister(KGPU::HW_SP) ||
        (KGPUInstrInfo::isLDST(*I) && KGPUInstrInfo::isMemTypePrivate(*I)))
      return nullptr;
  }
  return nullptr;
}

void KGPU::clusterStackAccesses(MachineBasicBlock &MBB) {
  SmallPtrSet<const MachineInstr *, 16> Moved;
  // First those that can go up, then those that can only go down.
  for (MachineInstr &MI : make_early_inc_range(MBB))
    if (Optional<DataRange> Data = getDataRange(MI))
      if (MachineInstr *Above =
              findPartner(MI, *Data, std::next(MI.getReverseIterator()),
                          MBB.instr_rend())) {
        MBB.splice(std::next(Above->getIterator()), &MBB, MI.getIterator());
        Moved.insert(&MI);
      }
  for (MachineInstr &MI : make_early_inc_range(reverse(MBB))) {
    Optional<DataRange> Data = getDataRange(MI);
    if (!Data || Moved.count(&MI))
      continue;
    if (MachineInstr *Below = findPartner(
            MI, *Data, std::next(MI.getIterator()), MBB.instr_end()))
      MBB.splice(Below->getIterator(), &MBB, MI.getIterator());
  }
}
