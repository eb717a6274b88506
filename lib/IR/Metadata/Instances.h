//===- Instances.h - Waves that draw one instance ---------------*- C++ -*-===//

#ifndef KCLC_IR_METADATA_INSTANCES_H
#define KCLC_IR_METADATA_INSTANCES_H

namespace llvm {
class Module;
class Value;

namespace KGPU {
/// Whether \p Variable is the shader input with the number of the instance, and
/// all lanes of a wave have the same.
bool isInstanceOfWave(const Value &Variable);

/// Whether the shader relies on that: the hardware has to be told.
bool needsWavesOfOneInstance(const Module &M);
} // namespace KGPU
} // namespace llvm

#endif // KCLC_IR_METADATA_INSTANCES_H
