//===- Instances.h - Whether waves contain one instance ---------*- C++ -*-===//

#ifndef KCLC_IR_METADATA_INSTANCES_H
#define KCLC_IR_METADATA_INSTANCES_H

namespace llvm {
class Module;
class Value;

namespace KGPU {
/// Whether \p Variable is the instance index of a shader, and uniform in each
/// wave.
bool isWaveUniformInstance(const Value &Variable);

/// Whether \p M relies on that, so that the hardware has to ensure it.
bool needsWaveUniformInstance(const Module &M);
} // namespace KGPU
} // namespace llvm

#endif // KCLC_IR_METADATA_INSTANCES_H
