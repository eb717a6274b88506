//===- IndexedWorkItems.h - Dimensions that index memory --------*- C++ -*-===//
//
// A kernel that gives each work-item an element of its own, as in
//
//   int i = get_global_id(0);
//   if (i < n)
//     out[i] = i % 7;
//
// never runs with 2^31 work-items or more: no object has so many elements. So
// their numbers are not negative either, which the program can't say with an
// int, and which saves most of what the signs of divisions cost.
//
// Ranges may start anywhere, though: two numbers of 2^31 have the difference 0,
// and times a stride of 0 any number is small. So each dimension has to count
// on its own, in constant steps.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_ANALYSIS_INDEXEDWORKITEMS_H
#define KCLC_ANALYSIS_INDEXEDWORKITEMS_H

namespace llvm {
class Function;

namespace KGPU {

/// A bit for each dimension of the range in which every work-item that \p F
/// does something for counts elements or pixels.
unsigned getIndexedDimensions(const Function &F);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_ANALYSIS_INDEXEDWORKITEMS_H
