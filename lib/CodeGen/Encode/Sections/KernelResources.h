//===- KernelResources.h - What the driver must set aside for a kernel ----===//

#ifndef KCLC_CODEGEN_ENCODE_SECTIONS_KERNELRESOURCES_H
#define KCLC_CODEGEN_ENCODE_SECTIONS_KERNELRESOURCES_H

namespace llvm {
class Function;
struct KGPUEncodeContext;

struct KGPUKernelResources {
  // Registers of four components, functions that the kernel calls included.
  unsigned FullRegs;
  unsigned HalfRegs;
  /// 8, or 16 when the kernel runs in waves of double size.
  unsigned InstancesPerThread;
  unsigned MaxConcurrentSubgroups;
  /// Whether private memory lies wave by wave, not lane by lane.
  bool HasPrivateMemoryPerWave;
};

/// Of \p Kernel, once the footprints of all functions are known.
KGPUKernelResources getKernelResources(const KGPUEncodeContext &Context,
                                       const Function &Kernel);

} // namespace llvm

#endif // KCLC_CODEGEN_ENCODE_SECTIONS_KERNELRESOURCES_H
