//===- PassNames.h - Check the names of passes in options -------*- C++ -*-===//

#ifndef KCLC_PIPELINE_PASSNAMES_H
#define KCLC_PIPELINE_PASSNAMES_H

namespace llvm {
class raw_ostream;

namespace KGPU {

/// Writes a warning to \p Log for each unknown pass in -print-before,
/// -print-after and -irpressure-after, which LLVM would ignore.
void warnOfUnknownPasses(raw_ostream &Log);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_PIPELINE_PASSNAMES_H
