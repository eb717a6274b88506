//===- ConstantBudget.h - Allocate constant registers -----------*- C++ -*-===//
//
// Lays out the constant file of a module. For kernels it contains, in this
// order: work-item values and registers reserved for the runtime, the addresses
// of constant tables and global variables, the kernel's arguments, then
// literals and promoted data up to the budget. For shaders it begins with the
// driver's constants.
//
// All sizes and indexes are in components of 32 bits.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_TARGET_CONSTANTBUDGET_H
#define KCLC_CODEGEN_TARGET_CONSTANTBUDGET_H

#include "CodeGen/Target/KGPUTargetMachine.h"

namespace llvm {
namespace KGPU {

/// Returns how many components the programs of \p M may use. If these are more
/// than 1024, enters the kernels into \p TM.ExtendedConstBudgetKernels.
unsigned getDefaultConstantMemBudget(KGPUTargetMachine &TM, const Module &M);

struct ConstantMemLayout {
  int Budget = 0;              ///< Free components after the arguments.
  unsigned AggregateStart = 0; ///< Addresses of constant tables.
  unsigned ArgumentStart = 0;
  unsigned ArgumentEnd = 0; ///< The highest one of all kernels.
};

/// Lays out the constant file of an OpenCL module. Pointer arguments whose data
/// may be promoted to constant registers are added to the target machine's map
/// and to \p Promotable. With \p ReserveForBuffers space for their data is
/// subtracted from the budget instead.
ConstantMemLayout
getCLMinConstantMemBudget(KGPUTargetMachine &TM, const Module &M,
                          bool ReserveForBuffers = false,
                          SmallVectorImpl<ArgVal> *Promotable = nullptr);

/// Returns the end of the constant registers that the driver of a shader
/// provides.
unsigned getConstRegFileSize(const Module &M);

/// Returns the allocation of the constant registers of \p M. Passes have to
/// reserve registers here before they use them. In shaders the registers that
/// the driver reserves or has assigned are occupied from the beginning. In
/// kernels the end of the arguments is an estimate until LiteralLowering.
ConstantFile &getConstantFile(KGPUTargetMachine &TM, const Module &M);

/// Reserves \p Count components of a shader, to which its preamble copies
/// constants that the shaders of a pipeline share. Returns the first one.
unsigned reserveSharedConstants(KGPUTargetMachine &TM, const Module &M,
                                unsigned Count);

/// The number of constant tables, and in OpenCL modules global variables, whose
/// address needs constant registers.
int getNumAggregates(const Module &M);
/// The number of components that \p Arg occupies.
unsigned getCLKernelArgNumElements(const Argument &Arg,
                                   const KGPUTargetMachine &TM);

// The range of immediate offsets of relative addressing, in components.
int getMinRelOffset();
int getMaxRelOffset();

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_TARGET_CONSTANTBUDGET_H
