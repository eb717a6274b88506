//===- WorkItemRanges.h - What queries of work-items answer -----*- C++ -*-===//
//
// Numbers of work-items within their group are small, and some are known. That
// makes products, divisions and addresses cheaper.
//
// Without this, real programs take 1 % longer, with 64-bit pointers 2 %, and
// single kernels up to 40 %.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_TRANSFORMS_SCALAR_WORKITEMRANGES_H
#define KCLC_TRANSFORMS_SCALAR_WORKITEMRANGES_H

namespace llvm {
class FunctionPass;

FunctionPass *createWorkItemRangesPass();
} // namespace llvm

#endif // KCLC_TRANSFORMS_SCALAR_WORKITEMRANGES_H
