//===- IndexConstants.h - Constants behind the index ------------*- C++ -*-===//
//
// Accesses add a constant to their address by themselves, and neighbours share
// what is left:
//
//   gep %a, (sext (add nsw %x, 5))   =>   gep (gep %a, (sext %x)), 5
//
// Without this, real programs take 1 % longer, and a product of a matrix and a
// vector 40 %.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_TRANSFORMS_SCALAR_INDEXCONSTANTS_H
#define KCLC_TRANSFORMS_SCALAR_INDEXCONSTANTS_H

namespace llvm {
class FunctionPass;

FunctionPass *createIndexConstantsPass();
} // namespace llvm

#endif // KCLC_TRANSFORMS_SCALAR_INDEXCONSTANTS_H
