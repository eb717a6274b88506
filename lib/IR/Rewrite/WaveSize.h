//===- WaveSize.h - How many lanes a wave has -------------------*- C++ -*-===//
//
// A runtime tells kernels; shaders ask the hardware, unless the module says it.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_IR_REWRITE_WAVESIZE_H
#define KCLC_IR_REWRITE_WAVESIZE_H

#include "llvm/IR/IRBuilder.h"

namespace llvm {
namespace KGPU {

/// A power of two, in 32 bits.
Value *createWaveSize(IRBuilderBase &B);
Value *createLog2WaveSize(IRBuilderBase &B);
/// One less than the size.
Value *createLastLane(IRBuilderBase &B);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_IR_REWRITE_WAVESIZE_H
