//===- KernelResources.h - Compute the occupancy of kernels -----*- C++ -*-===//
//
// Adds up the registers of a kernel and its callees, selects single or double
// waves, and computes how many waves can be resident. Reports an error if a
// work-group can't be.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_ENCODE_SECTIONS_KERNELRESOURCES_H
#define KCLC_CODEGEN_ENCODE_SECTIONS_KERNELRESOURCES_H

namespace llvm {
class Function;
struct KGPUEncodeContext;

/// The resources that the driver has to allocate for a kernel.
struct KGPUKernelResources {
  // In vec4 registers, including those of callees.
  unsigned FullRegs;
  unsigned HalfRegs;
  /// 16 if the kernel runs in double waves, otherwise 8.
  unsigned InstancesPerThread;
  unsigned MaxConcurrentSubgroups;
  /// Whether private memory has the per-wave layout instead of the per-lane
  /// one.
  bool HasPrivateMemoryPerWave;
};

/// Needs the footprints of all functions.
KGPUKernelResources getKernelResources(const KGPUEncodeContext &Context,
                                       const Function &Kernel);

} // namespace llvm

#endif // KCLC_CODEGEN_ENCODE_SECTIONS_KERNELRESOURCES_H
