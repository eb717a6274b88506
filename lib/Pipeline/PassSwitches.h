//===- PassSwitches.h - Named options that leave out passes -----*- C++ -*-===//
//
// Some named options switch passes that are LLVM's own here, or that have no
// option, and one leaves out passes by their names. Whoever makes a list of
// passes asks here what belongs into it.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_PIPELINE_PASSSWITCHES_H
#define KCLC_PIPELINE_PASSSWITCHES_H

namespace llvm {
class Pass;

namespace KGPU {
/// Makes the options, for a process that is about to read some.
void declarePassSwitches();

/// Whether an option leaves out the pass of that identity.
bool isPassDisabled(const void *PassID);

/// What runs in place of \p P, which is deleted then: itself, another pass, or
/// null for none.
Pass *applyPassSwitches(Pass *P);
} // namespace KGPU
} // namespace llvm

#endif // KCLC_PIPELINE_PASSSWITCHES_H
