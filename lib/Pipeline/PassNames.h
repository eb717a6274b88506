//===- PassNames.h - Names of passes in options -----------------*- C++ -*-===//

#ifndef KCLC_PIPELINE_PASSNAMES_H
#define KCLC_PIPELINE_PASSNAMES_H

namespace llvm {
class raw_ostream;

namespace KGPU {

/// LLVM takes any name behind -print-after, and then prints nothing. Tells
/// \p Log which names no pass has.
void warnOfUnknownPasses(raw_ostream &Log);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_PIPELINE_PASSNAMES_H
