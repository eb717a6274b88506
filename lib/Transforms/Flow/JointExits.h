//===- JointExits.h - Loops that all lanes leave together -------*- C++ -*-===//

#ifndef KCLC_TRANSFORMS_FLOW_JOINTEXITS_H
#define KCLC_TRANSFORMS_FLOW_JOINTEXITS_H

namespace llvm {
class FunctionPass;

/// Removes the gates (see LoopGates.h) of loops in which no lane diverges from
/// the others. Needs variables in registers.
FunctionPass *createJointExitsPass();

} // namespace llvm

#endif // KCLC_TRANSFORMS_FLOW_JOINTEXITS_H
