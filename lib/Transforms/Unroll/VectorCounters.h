//===- VectorCounters.h - Loops that count in a vector ----------*- C++ -*-===//
//
// The stock analysis counts the iterations of a loop whose end one number
// decides, not those of a loop that asks an element of a vector of floats. Such
// a loop gets a plain counter, if constants alone say when it ends.
//
//   %w = fadd %v, <1.0, 0.0>       %w = fadd %v, <1.0, 0.0>
//   %x = extractelement %w, 0  =>  %more = icmp ne %count, 15
//   %more = fcmp olt %x, 16.0      %next = add %count, 1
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
