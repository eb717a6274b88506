//===- DenormalMinMax.h - Minima and maxima of denormal numbers -*- C++ -*-===//
//
// Of two denormal numbers, the GPU's minimum may be the larger one: they are
// equal to it, so it takes the first. Where the program sees that, built-in
// functions get a zero instead.
//
//   store %min(%a, %b)    =>    store fadd(%min(%a, %b), -0.0)
//   store %max(%a, %a*b)  =>    store %max(%a*b, %a)
//
// Marked are the calls with the attribute ExactChoice.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_PREPARE_SELECTION_DENORMALMINMAX_H
#define KCLC_CODEGEN_PREPARE_SELECTION_DENORMALMINMAX_H

namespace llvm {
class Function;
class Value;

namespace KGPU {

/// Whether \p V computes with numbers, so that it changes denormal numbers to
/// zeros as an addition of zero would.
bool flushesDenormals(const Value *V);

/// Comes behind all simplifications, which would remove the sums. Without
/// \p IsOptimized, private memory holds every variable.
bool makeMinMaxExact(Function &F, bool IsOptimized);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_PREPARE_SELECTION_DENORMALMINMAX_H
