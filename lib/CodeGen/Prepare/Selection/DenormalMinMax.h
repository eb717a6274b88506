//===- DenormalMinMax.h - Make minimum and maximum safe for denormals -----===//
//
// The GPU's minimum and maximum compare denormals as zeros, and return the
// first of two equal operands unchanged, which may be the wrong one of two
// denormals. Calls with the attribute ExactChoice, which built-in functions
// have, must return the right one or zero. Where the bits of their result are
// visible, an addition flushes denormals to zero, or the operand that is never
// denormal becomes the first:
//
//   store %min(%a, %b)    =>    store fadd(%min(%a, %b), -0.0)
//   store %max(%a, %a*b)  =>    store %max(%a*b, %a)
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
