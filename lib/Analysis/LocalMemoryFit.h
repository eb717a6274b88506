//===- LocalMemoryFit.h - Whether a variable fits into local memory -------===//

#ifndef KCLC_ANALYSIS_LOCALMEMORYFIT_H
#define KCLC_ANALYSIS_LOCALMEMORYFIT_H

namespace llvm {
class Function;
class GlobalVariable;

namespace KGPU {

/// Whether \p Variable fits into local memory, besides all other variables, in
/// each kernel that calls \p User. Ignores local memory that a kernel gets as
/// an argument: its size is only known at launch.
bool fitsIntoLocalMemory(const GlobalVariable &Variable, const Function &User);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_ANALYSIS_LOCALMEMORYFIT_H
