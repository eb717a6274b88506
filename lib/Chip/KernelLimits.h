//===- KernelLimits.h - Resource limits of kernels --------------*- C++ -*-===//

#ifndef KCLC_CHIP_KERNELLIMITS_H
#define KCLC_CHIP_KERNELLIMITS_H

#include <cstdint>

/// 32-bit components at the start of the constant file for work-item values and
/// constants of the runtime. The arguments follow.
constexpr unsigned NumReservedConstants = 80;

/// Bytes of private memory for each work-item. The GPU allocates it for all
/// work-items that can run at once, 60,000 on the largest chip.
constexpr uint64_t PrivateMemoryLimit = 1 << 20;

/// Bytes of a variable with an initialiser, which the compiler copies several
/// times.
constexpr uint64_t InitialValueLimit = 256 << 20;

/// Bytes of local memory that OpenCL guarantees to every kernel.
constexpr unsigned GrantedLocalMemory = 32768;

/// Bytes of local memory in which the work-items of a group exchange 64-bit
/// values.
constexpr unsigned GroupExchangeBytes = 4096;

#endif // KCLC_CHIP_KERNELLIMITS_H
