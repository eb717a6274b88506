//===- ScalarVectorReassociate.h - Shared parts of float sums ---*- C++ -*-===//
//
// Neighbouring sums and products begin with the operands that they share, with
// constants, and with what is the same for a whole wave: that part is computed
// once, or before all others start. Only programs that allow another order get
// this, and not beyond the end of a block.
//
//   %x = fadd (fadd %a, %u), %v      %s = fadd %v, %u
//   %y = fadd (fadd %b, %u), %v  =>  %x = fadd %s, %a
//                                    %y = fadd %s, %b
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_TRANSFORMS_SCALAR_SCALARVECTORREASSOCIATE_H
#define KCLC_TRANSFORMS_SCALAR_SCALARVECTORREASSOCIATE_H

namespace llvm {
class FunctionPass;

/// Null unless somebody asks for it (-enable-uniform-reassociate): the stock
/// pass finds what real programs share.
FunctionPass *createScalarVectorReassociatePass();
} // namespace llvm

#endif // KCLC_TRANSFORMS_SCALAR_SCALARVECTORREASSOCIATE_H
