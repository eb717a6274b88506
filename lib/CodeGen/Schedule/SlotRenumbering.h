//===- SlotRenumbering.h - Room between instructions ------------*- C++ -*-===//
//
// An instruction that moves takes a number between its new neighbours. Where
// none is left, all behind it get new ones, up to the next gap: once thousands
// have moved, there is no gap up to the end of the function.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_SCHEDULE_SLOTRENUMBERING_H
#define KCLC_CODEGEN_SCHEDULE_SLOTRENUMBERING_H

namespace llvm {
class SlotIndexes;

namespace KGPU {

/// Numbers all instructions anew, with the gaps that they had at first.
void spreadNumbers(SlotIndexes &Slots);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_SCHEDULE_SLOTRENUMBERING_H
