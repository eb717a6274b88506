//===- EarlyReaders.h - Sums in front of a crowd (live ranges) --*- C++ -*-===//
//
// Values that cross crowded code only to be put together behind it are put
// together in front of it instead: one register crosses in place of many.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_PRESSURE_EVACUATION_EARLYREADERS_H
#define KCLC_CODEGEN_PRESSURE_EVACUATION_EARLYREADERS_H

namespace llvm {
class MachineDominatorTree;
class MachineLoopInfo;
class MachinePostDominatorTree;
class MachineRegisterInfo;

namespace KGPU {
struct HotSpan;

struct FlowOfFunction {
  const MachineRegisterInfo &MRI;
  MachineDominatorTree &Dominators;
  MachinePostDominatorTree &PostDominators;
  MachineLoopInfo &Loops;
};

/// Returns how many instructions have moved. With \p OnlyOne they belong
/// together.
unsigned hoistReaders(const HotSpan &Span, const FlowOfFunction &Flow,
                      bool OnlyOne);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_PRESSURE_EVACUATION_EARLYREADERS_H
