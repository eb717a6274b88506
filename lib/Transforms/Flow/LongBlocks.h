//===- LongBlocks.h - Blocks of thousands of instructions -------*- C++ -*-===//
//
// Passes that look at the neighbours of an instruction, or ask which of two
// comes first, take the square of a block's length. Generated programs have
// blocks that would take them minutes: these come in parts.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_TRANSFORMS_FLOW_LONGBLOCKS_H
#define KCLC_TRANSFORMS_FLOW_LONGBLOCKS_H

namespace llvm {
class FunctionPass;

FunctionPass *createPartLongBlocksPass();
/// Makes blocks of the parts again.
FunctionPass *createJoinBlockPartsPass();

} // namespace llvm

#endif // KCLC_TRANSFORMS_FLOW_LONGBLOCKS_H
