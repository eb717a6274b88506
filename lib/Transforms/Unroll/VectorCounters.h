//===- VectorCounters.h - Loops that count in a vector ----------*- C++ -*-===//
//
// The stock analysis counts the iterations of a loop whose end a number
// decides, not those of for (c.x = 0; c.x < 3; c.x++). The elements that such a
// loop asks for become numbers.
//
//   %v = phi <2 x i32>                %x = phi i32
//   %x = extractelement %v, 0    =>   %next = add %x, 1
//   %next = add %x, 1
//   %w = insertelement %v, %next, 0
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_TRANSFORMS_UNROLL_VECTORCOUNTERS_H
#define KCLC_TRANSFORMS_UNROLL_VECTORCOUNTERS_H

namespace llvm {
class FunctionPass;

/// Belongs in front of the passes that ask for the number of iterations.
FunctionPass *createVectorCountersPass();
} // namespace llvm

#endif // KCLC_TRANSFORMS_UNROLL_VECTORCOUNTERS_H
