//===- PerformanceHint.h - Classify the workload of a program ---*- C++ -*-===//
//
// The driver decides by these bits how it pairs waves.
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
