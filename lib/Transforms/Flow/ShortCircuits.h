//===- ShortCircuits.h - Two tests with one branch (short circuits) -------===//
//
// Lets all lanes make a test that only some come to, where both tests may lead
// to the same place:
//
//     br %a, label %more, label %out            %b = icmp ...
//   more:                                 =>    %c = select %a, %b, false
//     %b = icmp ...                             br %c, label %in, label %out
//     br %b, label %in, label %out
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_TRANSFORMS_FLOW_SHORTCIRCUITS_H
#define KCLC_TRANSFORMS_FLOW_SHORTCIRCUITS_H

namespace llvm {
class BasicBlock;
class BranchInst;
class DomTreeUpdater;

namespace KGPU {

/// A test that only lanes make that another test sends there.
struct ShortCircuit {
  /// Null where there is none.
  BranchInst *Branch = nullptr;
  /// Where both may lead.
  BasicBlock *Shared = nullptr;
  /// Where only the next one may lead.
  BasicBlock *Other = nullptr;
};

/// The test behind successor \p Way of \p First.
ShortCircuit findNextTest(const BranchInst &First, unsigned Way);

/// Lets \p First decide for \p Next, too, whose block goes.
void joinTests(BranchInst &First, const ShortCircuit &Next,
               DomTreeUpdater &DTU);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_TRANSFORMS_FLOW_SHORTCIRCUITS_H
