//===- ReturnCopies.h - A return for each path to it ------------*- C++ -*-===//

#ifndef KCLC_TRANSFORMS_FLOW_RETURNCOPIES_H
#define KCLC_TRANSFORMS_FLOW_RETURNCOPIES_H

namespace llvm {
class FunctionPass;

/// Returns at once where a branch leads to nothing but a return. Null where
/// nobody asks for it (-simplifycfg-dup-ret): code of one end is shorter.
FunctionPass *createReturnCopiesPass();
} // namespace llvm

#endif // KCLC_TRANSFORMS_FLOW_RETURNCOPIES_H
