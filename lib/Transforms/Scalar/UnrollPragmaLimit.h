//===- UnrollPragmaLimit.h - How far an unroll pragma goes ------*- C++ -*-===//

#ifndef KCLC_TRANSFORMS_SCALAR_UNROLLPRAGMALIMIT_H
#define KCLC_TRANSFORMS_SCALAR_UNROLLPRAGMALIMIT_H

namespace llvm {
class FunctionPass;

/// Takes the unroll pragma from loops that would have more than \p Threshold
/// instructions afterwards, which leaves them to the unroller's own limits.
/// Null for -1: every pragma holds.
FunctionPass *createUnrollPragmaLimitPass(int Threshold);

} // namespace llvm

#endif // KCLC_TRANSFORMS_SCALAR_UNROLLPRAGMALIMIT_H
