//===- WorkItemRanges.h - Ranges of work-item queries -----------*- C++ -*-===//

#ifndef KCLC_TRANSFORMS_SCALAR_WORKITEMRANGES_H
#define KCLC_TRANSFORMS_SCALAR_WORKITEMRANGES_H

namespace llvm {
class Function;

namespace KGPU {

/// Annotates work-item queries in \p F with their ranges, as the pass in
/// WorkItemRanges.cpp does. More of these are known after index arithmetic has
/// been simplified.
bool addWorkItemRanges(Function &F);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_TRANSFORMS_SCALAR_WORKITEMRANGES_H
