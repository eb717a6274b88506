//===- BlockOrder.h - Blocks in the order in which lanes meet ---*- C++ -*-===//

#ifndef KCLC_TRANSFORMS_FLOW_BLOCKORDER_H
#define KCLC_TRANSFORMS_FLOW_BLOCKORDER_H

namespace llvm {
class FunctionPass;

/// Lets lanes wait for each other wherever their paths join, in functions that
/// ask about other lanes. Needs loops with one back edge; nothing may move
/// blocks afterwards.
FunctionPass *createBlockOrderPass();

} // namespace llvm

#endif // KCLC_TRANSFORMS_FLOW_BLOCKORDER_H
