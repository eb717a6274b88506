//===- JointExits.h - Loops that all lanes leave together -------*- C++ -*-===//

#ifndef KCLC_TRANSFORMS_FLOW_JOINTEXITS_H
#define KCLC_TRANSFORMS_FLOW_JOINTEXITS_H

namespace llvm {
class FunctionPass;

/// Takes the ways back (see WaysBack.h) out where all lanes leave a loop
/// together. Needs variables in registers.
FunctionPass *createJointExitsPass();

} // namespace llvm

#endif // KCLC_TRANSFORMS_FLOW_JOINTEXITS_H
