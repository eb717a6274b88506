//===- RegisterBudget.h - How many registers a module may use ---*- C++ -*-===//
//
// Every register that a program needs costs resident waves, so the allocators
// keep to a budget: the compile option `RegisterFootprint`, in vec4 registers
// per fiber, 0 for none. It comes from the work-group size that a kernel
// requires, and the strictest function decides.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_TARGET_REGISTERS_REGISTERBUDGET_H
#define KCLC_CODEGEN_TARGET_REGISTERS_REGISTERBUDGET_H

#include "CodeGen/Target/KGPUTargetMachine.h"

namespace llvm {
namespace KGPU {

/// What a function needs at the very least, counted before allocation for each
/// register file.
struct MinimumFootprint {
  enum File : unsigned {
    Full,
    Half,
    Predicate,
    UniformFull,
    UniformHalf,
    UpperPoolFull,
    UpperPoolHalf,
    LowerPoolFull,
    LowerPoolHalf,
    NumFiles
  };
  /// Virtual registers with a hint of this kind.
  struct HintCounts {
    unsigned RegAgg = 0, RegIpMustVec = 0, RegOpMustVec = 0;
  };
  HintCounts Hints[NumFiles];
  /// Read by one instruction at once.
  unsigned PerInstruction[NumFiles] = {};
  /// Defined in one block and read in another.
  unsigned AcrossBlocks[NumFiles] = {};
  unsigned Reserved[NumFiles] = {};
};

/// The estimate in vec4 registers; \p Out gets what it is made of.
unsigned getMinimumGPRFootprintEstimateFrom(const MachineFunction &MF,
                                            MinimumFootprint &Out);

/// Lowers the budget to what \p MF may use, or sets it. False when it stays at
/// what the chip gives every program.
bool setRegBudget(const MachineFunction &MF);

/// Decides, once per module, whether half and full registers share one pool.
/// They can only when no kernel calls anything: callers and callees would have
/// to agree on what lies where.
bool tryEnableSinglePool(KGPUTargetMachine &TM, const Module &M);

/// Whether the global allocator may let them share it in this function.
bool IsGlobalRAUseSinglePool(const MachineFunction &MF);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_TARGET_REGISTERS_REGISTERBUDGET_H
