//===- KernelLimits.h - How much a kernel may ask for -----------*- C++ -*-===//

#ifndef KCLC_CHIP_KERNELLIMITS_H
#define KCLC_CHIP_KERNELLIMITS_H

#include <cstdint>

/// Components of 32 bits at the start of the constant file for work-item values
/// and the runtime's own constants. Arguments stand behind them.
constexpr unsigned NumReservedConstants = 80;

/// Bytes of private memory for each work-item. The GPU keeps it for all that
/// run at once: 60,000 of them on the largest one.
constexpr uint64_t PrivateMemoryLimit = 1 << 20;

/// Bytes of a variable with an initial value. The compiler writes them several
/// times.
constexpr uint64_t InitialValueLimit = 256 << 20;

/// Bytes of local memory that OpenCL grants every kernel.
constexpr unsigned GrantedLocalMemory = 32768;

/// Bytes of it in which the work-items of a group exchange values of 64 bits.
constexpr unsigned GroupExchangeBytes = 4096;

#endif // KCLC_CHIP_KERNELLIMITS_H
