//===- LocalMemoryRoom.h - What variables leave of local memory -*- C++ -*-===//

#ifndef KCLC_ANALYSIS_LOCALMEMORYROOM_H
#define KCLC_ANALYSIS_LOCALMEMORYROOM_H

namespace llvm {
class Function;
class GlobalVariable;

namespace KGPU {

/// Whether \p Variable fits beside all others in each kernel that runs \p User.
/// What a kernel gets by pointers is only known when it starts.
bool fitsIntoLocalMemory(const GlobalVariable &Variable, const Function &User);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_ANALYSIS_LOCALMEMORYROOM_H
