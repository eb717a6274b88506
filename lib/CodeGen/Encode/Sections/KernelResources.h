//===- KernelResources.h - Compute the occupancy of kernels -----*- C++ -*-===//
//
// Computes how many registers a kernel needs, with all functions that it
// reaches. By that and the instruction mix, selects the wave size, unless the
// chip, the work-group size, an attribute of the kernel or the layout of
// private memory determines it: double waves have twice as many lanes as single
// waves, and need twice as many registers. The result is the occupancy: how
// many waves can be resident on the hardware at the same time. Reports an error
// if a kernel with barriers needs more waves for its work-group than can be
// resident.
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
  /// The wave size, as the driver expects it: 8 for single waves, 16 for double
  /// waves, which have twice as many lanes.
  unsigned InstancesPerThread;
  unsigned MaxConcurrentSubgroups;
  /// Whether private memory has the per-wave layout instead of the per-lane
  /// one.
  bool HasPrivateMemoryPerWave;
};

/// Has to be called after all functions have been encoded, since it needs the
/// number of registers that each of them uses.
KGPUKernelResources getKernelResources(const KGPUEncodeContext &Context,
                                       const Function &Kernel);

} // namespace llvm

#endif // KCLC_CODEGEN_ENCODE_SECTIONS_KERNELRESOURCES_H
