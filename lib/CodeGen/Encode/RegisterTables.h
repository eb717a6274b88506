//===- RegisterTables.h - Finished functions give memory back ---*- C++ -*-===//
//
// The machine code of all functions waits for the encoder. Each function has a
// list of uses for every register of the GPU, and most of those are constants:
// 50 KB that nobody reads once its passes are through. With thousands of
// kernels the memory for these lists takes longer than compiling them. Virtual
// registers, of which none are left, have room for 15 KB more.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_ENCODE_REGISTERTABLES_H
#define KCLC_CODEGEN_ENCODE_REGISTERTABLES_H

namespace llvm {
class FunctionPass;

/// The last pass over each function: afterwards no operand that is a register
/// can be added, changed or removed.
FunctionPass *createRegisterTableReleasePass();

} // namespace llvm

#endif // KCLC_CODEGEN_ENCODE_REGISTERTABLES_H
