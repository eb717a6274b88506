//===- ConstantBudget.h - Who gets which constant registers -----*- C++ -*-===//
//
// The constant file of a kernel holds, in this order: work-item values and what
// the runtime keeps for itself, one slot for each constant table, the kernel's
// arguments, and then literals and promoted data, as far as the budget goes.
//
// Everything here counts in components of 32 bits.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_TARGET_CONSTANTBUDGET_H
#define KCLC_CODEGEN_TARGET_CONSTANTBUDGET_H

#include "CodeGen/Target/KGPUTargetMachine.h"

namespace llvm {
namespace KGPU {

/// The whole budget of the module. Notes in \p TM which kernels may use more
/// than usual.
unsigned getDefaultConstantMemBudget(KGPUTargetMachine &TM, const Module &M);

struct ConstantMemLayout {
  int Budget = 0; ///< What is left behind the arguments.
  unsigned AggregateStart = 0;
  unsigned ArgumentStart = 0;
  unsigned ArgumentEnd = 0; ///< Of the kernel with the most arguments.
};

/// Lays out the file of an OpenCL module. Arguments whose data could move into
/// constant registers are entered into the target machine's map and into
/// \p Promotable; with \p ReserveForBuffers they are not, and room for their
/// data is set aside instead.
ConstantMemLayout
getCLMinConstantMemBudget(KGPUTargetMachine &TM, const Module &M,
                          bool ReserveForBuffers = false,
                          SmallVectorImpl<ArgVal> *Promotable = nullptr);

/// Where the registers end that the driver of a shader provides. Behind them
/// are those that all its shaders share.
unsigned getConstRegFileSize(const Module &M);

/// Who has which constant registers of \p M: whoever places something there
/// takes it from this record. It begins with what the driver of a shader says,
/// and has placed. For kernels it is an estimate in front of LiteralLowering,
/// which knows how large their arguments are.
ConstantFile &getConstantFile(KGPUTargetMachine &TM, const Module &M);

/// The first of \p Count components that the preamble copies from those that
/// the shaders of a pipeline share.
unsigned takeSharedConstants(KGPUTargetMachine &TM, const Module &M,
                             unsigned Count);

/// Constant tables that need a slot for their address.
int getNumAggregates(const Module &M);
unsigned getCLKernelArgNumElements(const Argument &Arg,
                                   const KGPUTargetMachine &TM);

// The offsets that an access relative to the address register can have.
int getMinRelOffset();
int getMaxRelOffset();

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_TARGET_CONSTANTBUDGET_H
