//===- HotSpans.h - Where a function needs the most registers ---*- C++ -*-===//

#ifndef KCLC_CODEGEN_PRESSURE_EVACUATION_HOTSPANS_H
#define KCLC_CODEGEN_PRESSURE_EVACUATION_HOTSPANS_H

#include "CodeGen/Pressure/PressureMap.h"
#include "llvm/ADT/SmallPtrSet.h"
#include <vector>

namespace llvm {
class MachineBasicBlock;
class MachineInstr;

namespace KGPU {

/// Instructions in a row of which each needs at least the target.
struct HotSpan {
  MachineBasicBlock *Block;
  SmallPtrSet<const MachineInstr *, 32> Instrs;
  LiveRegisters Before, Behind;

  /// Whether \p Reg only passes by, or others read it there: it takes a
  /// register all through the span.
  bool isLiveThrough(Register Reg) const;
};

/// Whether values may move in \p MF: by what the chip wants, or where a program
/// is like one that gained from it.
bool mayEvacuate(const MachineFunction &MF);

/// The spans of \p MF outside of preambles that need most registers; none where
/// that costs no waves.
std::vector<HotSpan> findHotSpans(MachineFunction &MF);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_PRESSURE_EVACUATION_HOTSPANS_H
