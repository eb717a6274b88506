//===- WaveSize.h - Emit the number of lanes --------------------*- C++ -*-===//
//
// Kernels get the wave size from the runtime. Shaders query the hardware,
// unless the module specifies it.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_IR_REWRITE_WAVESIZE_H
#define KCLC_IR_REWRITE_WAVESIZE_H

#include "llvm/IR/IRBuilder.h"

namespace llvm {
namespace KGPU {

/// Emits the wave size, a power of two, in 32 bits.
Value *createWaveSize(IRBuilderBase &B);
Value *createLog2WaveSize(IRBuilderBase &B);
/// Emits the wave size minus 1.
Value *createLastLane(IRBuilderBase &B);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_IR_REWRITE_WAVESIZE_H
