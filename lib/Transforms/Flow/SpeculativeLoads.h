//===- SpeculativeLoads.h - Speculate loads from safe addresses -*- C++ -*-===//
//
// Makes conditional loads from global memory safe for all lanes, so that
// if-conversion can replace the branch around them with selects. Then, many
// loads can be pending at once.
//
// The address of such a load may be out of bounds in lanes that would skip it.
// But if all lanes access another address near the branch, before or after it,
// these lanes can load from there instead, and ignore the result:
//
//   if (x > 0)                       v = a[x > 0 ? x - 1 : x];
//     s += a[x - 1];          ->     s = x > 0 ? s + v : s;
//   s += a[x];                       s += a[x];
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_TRANSFORMS_FLOW_SPECULATIVELOADS_H
#define KCLC_TRANSFORMS_FLOW_SPECULATIVELOADS_H

namespace llvm {
class BasicBlock;
class DominatorTree;
class Instruction;
class LoadInst;
class Loop;
class Value;

namespace KGPU {

/// Whether \p I loads a fixed element of a constant buffer, which always
/// exists. A variable index may be out of bounds unless a condition has checked
/// it.
bool loadsFixedConstant(const Instruction &I);

/// Whether \p I can be speculated: executed by lanes that would have skipped
/// it. Never true for loads.
bool isSpeculatable(const Instruction &I);

/// True only if \p Load can be speculated once lanes that would have skipped it
/// load from another address.
bool canSubstituteAddress(const LoadInst &Load);

/// Moves the computation of \p V above \p To, where its operands must be
/// available.
void hoistValue(Value &V, Instruction &To, const DominatorTree &DT);

/// Finds an address that all lanes access, from which they can load instead of
/// skipping \p Load. The load is between \p Branch, a branch or switch, and
/// \p Join, where all its paths join. Also searches after \p L, the loop around
/// them, and its parents. Hoists the computation of the address above the
/// branch, or above these loops. Returns null if it finds none.
Value *findAccessedAddress(const LoadInst &Load, Instruction &Branch,
                           BasicBlock &Join, const DominatorTree &DT,
                           const Loop *L = nullptr);

/// Whether all lanes in which \p X equals \p Y access the address of \p Load
/// before \p Branch, since it is that of another access with \p X instead of \p
/// Y or the reverse:
///
///   q = p[i];
///   if (j != i)
///     s += p[j] - q;
bool isAccessedIfEqual(const LoadInst &Load, const Value &X, const Value &Y,
                       Instruction &Branch, const DominatorTree &DT);

/// Replaces the address of \p Load with a select of \p Condition. Lanes in
/// which the condition is equal to \p NeededIf need the load, and use its own
/// address. All other lanes load from \p Other.
void substituteAddress(LoadInst &Load, Value &Condition, bool NeededIf,
                       Value &Other);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_TRANSFORMS_FLOW_SPECULATIVELOADS_H
