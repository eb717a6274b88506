//===- FirstRegisters.h - Variables that leave memory first (mem2reg) -----===//
//
// Instruction combining looks at every access of a variable in memory again and
// again. Variables that are written once are moved to registers before it. It
// folds more while the others are in memory, where loops and branches do not
// hide their types behind phis.
//
// Without this, real programs take 0.4 % longer, and a product of a matrix and
// a vector 2.6 times as long.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_TRANSFORMS_SCALAR_FIRSTREGISTERS_H
#define KCLC_TRANSFORMS_SCALAR_FIRSTREGISTERS_H

namespace llvm {
class FunctionPass;

/// Moves all variables of large functions, where what combining would fold is
/// not worth its time.
FunctionPass *createFirstRegistersPass();
} // namespace llvm

#endif // KCLC_TRANSFORMS_SCALAR_FIRSTREGISTERS_H
