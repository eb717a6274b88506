//===- CaseTest.h - Test whether a switch takes certain cases ---*- C++ -*-===//

#ifndef KCLC_TRANSFORMS_FLOW_CASETEST_H
#define KCLC_TRANSFORMS_FLOW_CASETEST_H

#include "llvm/ADT/APInt.h"
#include "llvm/ADT/ArrayRef.h"
#include "llvm/IR/IRBuilder.h"

namespace llvm::KGPU {

/// Tests whether \p X is one of \p Cases: with one comparison for each range of
/// consecutive cases, or with a bit mask for many ranges.
Value *createCaseTest(IRBuilder<> &B, Value *X, ArrayRef<APInt> Cases);

} // namespace llvm::KGPU

#endif // KCLC_TRANSFORMS_FLOW_CASETEST_H
