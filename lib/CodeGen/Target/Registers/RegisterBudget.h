//===- RegisterBudget.h - Limits of register allocation ---------*- C++ -*-===//
//
// The register allocators have a budget of vec4 registers for each function,
// since more registers mean fewer resident waves (occupancy). It depends on the
// compile option `RegisterFootprint` and on the required work-group size: all
// waves of a work-group with barriers have to be resident.
//
// Also decides whether half and full registers share their storage (single
// pool).
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_TARGET_REGISTERS_REGISTERBUDGET_H
#define KCLC_CODEGEN_TARGET_REGISTERS_REGISTERBUDGET_H

#include "CodeGen/Target/KGPUTargetMachine.h"

namespace llvm {
namespace KGPU {

/// The maximum number of registers for a return value. Functions that need more
/// are inlined.
constexpr unsigned MaxReturnWords = 32;

/// Returns how many waves of \p Kernel may be resident, or 0 if there is no
/// limit.
unsigned getSubgroupLimit(const KGPUTargetMachine &TM, const Function &Kernel);

/// Lowers \p Budget, which is initially the one of the compile options, to what
/// \p MF may use. 0 means that there is no budget yet.
void setRegBudget(const MachineFunction &MF, unsigned &Budget);

/// Whether \p MF belongs to a compute shader with barriers whose work-group
/// size limits its registers: all waves of a work-group have to be resident.
bool isLimitedByWorkGroup(const MachineFunction &MF);

/// The waves of a large work-group can time-share registers, in compute shaders
/// with barriers. Returns how many vec4 registers each work-item can have
/// without that, or 0 for all other functions.
unsigned getMaxQuadsWithoutReuse(const MachineFunction &MF);

/// Whether waves time-share registers because \p MF, or a function that was
/// compiled before it, needs more than getMaxQuadsWithoutReuse(). Has to be
/// called after register allocation.
bool needsRegisterReuse(const MachineFunction &MF);

/// Returns the wave size of DirectX shaders that don't specify one.
WaveSizeMode getDefaultWaveSizeDX(LLVM_Shader_Type Type);

/// Returns whether half and full registers share one pool. The first call
/// decides that for the module. OpenCL modules with calls usually have separate
/// ones.
bool tryEnableSinglePool(KGPUTargetMachine &TM, const Module &M);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_TARGET_REGISTERS_REGISTERBUDGET_H
