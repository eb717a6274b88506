//===- PerformanceHint.h - Classify the workload of a program ---*- C++ -*-===//
//
// Computes a word of the program's metadata that tells the driver which kinds
// of instructions are frequent, such as memory accesses, branches or
// half-precision arithmetic. The driver uses it to decide how it pairs waves.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_ENCODE_SECTIONS_PERFORMANCEHINT_H
#define KCLC_CODEGEN_ENCODE_SECTIONS_PERFORMANCEHINT_H

#include <cstdint>

namespace llvm {
struct KGPUProgramFacts;

/// \p Footprint is in full vec4 registers.
uint32_t getPerformanceHint(const KGPUProgramFacts &Facts, unsigned Footprint);

} // namespace llvm

#endif // KCLC_CODEGEN_ENCODE_SECTIONS_PERFORMANCEHINT_H
