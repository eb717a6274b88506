//===- DenormalMinMax.h - Make minimum and maximum safe for denormals -----===//
//
// The GPU's minimum and maximum compare denormals as zeros, and return the
// first of two equal operands unchanged, which may be the wrong one of two
// denormals. Calls with the attribute ExactChoice must return the right one or
// zero. If only the first operand may be denormal, it is enough to swap the
// operands. If both may be, an addition flushes the result to zero, but only
// before uses that expose its bits, such as stores to global memory: arithmetic
// treats denormals as zeros.
//
//   store %max(%a, %a*b)  =>    store %max(%a*b, %a)
//   store %min(%a, %b)    =>    store fadd(%min(%a, %b), -0.0)
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_PREPARE_SELECTION_DENORMALMINMAX_H
#define KCLC_CODEGEN_PREPARE_SELECTION_DENORMALMINMAX_H

namespace llvm {
class Function;
class Value;

namespace KGPU {

/// Whether \p V is arithmetic that treats denormals as zeros, both operands and
/// results, like an addition of zero.
bool flushesDenormals(const Value *V);

/// Has to run after all simplifications, which would remove the additions.
/// Without \p IsOptimized, private memory contains every variable, so that
/// storing a value there makes its bits visible.
bool makeMinMaxExact(Function &F, bool IsOptimized);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_PREPARE_SELECTION_DENORMALMINMAX_H
