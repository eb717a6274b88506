//===- IndexedWorkItems.h - Dimensions whose global IDs index memory ------===//
//
// Finds dimensions in which global IDs are below 2^31, since each work-item
// that has any effect uses its global ID as an index:
//
//   int i = get_global_id(0);
//   if (i < n)
//     out[i] = i % 7;
//
// No buffer or image has 2^31 elements, except for buffers with 64-bit pointers
// if they are indexed by bytes or the program enables large buffers: their
// accesses don't count. So the global ID isn't negative as an int, which makes
// divisions and remainders of it much cheaper.
//
// That only follows if the index is the ID times a constant, plus a constant:
// global IDs may start anywhere, and large IDs could cancel out in a difference
// of two of them, or be multiplied by a stride of 0.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_ANALYSIS_INDEXEDWORKITEMS_H
#define KCLC_ANALYSIS_INDEXEDWORKITEMS_H

namespace llvm {
class Function;

namespace KGPU {

/// A bit for each dimension whose global ID indexes an element or a pixel in
/// all work-items that have any effect.
unsigned getIndexedDimensions(const Function &F);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_ANALYSIS_INDEXEDWORKITEMS_H
