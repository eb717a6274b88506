//===- PerformanceHint.h - What kind of work a program mostly does --------===//
//
// The driver decides by these bits how it pairs waves.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_ENCODE_SECTIONS_PERFORMANCEHINT_H
#define KCLC_CODEGEN_ENCODE_SECTIONS_PERFORMANCEHINT_H

#include <cstdint>

namespace llvm {
struct KGPUProgramFacts;

/// \p Footprint is in registers of four full components.
uint32_t getPerformanceHint(const KGPUProgramFacts &Facts, unsigned Footprint);

} // namespace llvm

#endif // KCLC_CODEGEN_ENCODE_SECTIONS_PERFORMANCEHINT_H
