//===- RegisterBudget.h - How many registers a module may use ---*- C++ -*-===//
//
// Every register that a program needs costs resident waves, so the allocators
// keep to a budget in vec4 registers. It comes from the compile option
// `RegisterFootprint` and from the work-group size that a kernel requires.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_TARGET_REGISTERS_REGISTERBUDGET_H
#define KCLC_CODEGEN_TARGET_REGISTERS_REGISTERBUDGET_H

#include "CodeGen/Target/KGPUTargetMachine.h"

namespace llvm {
namespace KGPU {

/// The words that a function can return.
constexpr unsigned MostResultWords = 32;

/// The most waves that \p Kernel may have at a time; 0 for no limit.
unsigned getSubgroupLimit(const KGPUTargetMachine &TM, const Function &Kernel);

/// Lowers the budget of the compile options to what \p MF may use, or sets it.
void setRegBudget(const MachineFunction &MF, unsigned &Budget);

/// Whether all waves of a work-group of a shader have to find registers because
/// they meet at a barrier.
bool isLimitedByGroup(const MachineFunction &MF);

/// The waves of a large work-group of a shader take turns with the registers if
/// they have to: how many vec4 registers each work-item can have without that.
/// 0 for all other functions.
unsigned getOwnRegisters(const MachineFunction &MF);

/// Whether they have to: \p MF and the functions that were finished before it
/// need more. Its registers have to be final.
bool takesTurns(const MachineFunction &MF);

/// The wave size of a DirectX shader that asks for none.
WaveSizeMode getDefaultWaveSizeDX(LLVM_Shader_Type Type);

/// Decides, once per module, whether half and full registers share one pool.
/// They can only when no kernel calls anything: callers and callees would have
/// to agree on what lies where.
bool tryEnableSinglePool(KGPUTargetMachine &TM, const Module &M);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_TARGET_REGISTERS_REGISTERBUDGET_H
