//===- SampleSources.h - Fewer registers for samples ------------*- C++ -*-===//

#ifndef KCLC_CODEGEN_OPTIMIZE_SAMPLES_SAMPLESOURCES_H
#define KCLC_CODEGEN_OPTIMIZE_SAMPLES_SAMPLESOURCES_H

namespace llvm {
class MachineFunction;

namespace KGPU {

/// Puts small levels of detail and offsets into the words of samples, and
/// spreads coordinates over both sources, so that fewer must be neighbours.
bool shortenSampleSources(MachineFunction &MF);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_OPTIMIZE_SAMPLES_SAMPLESOURCES_H
