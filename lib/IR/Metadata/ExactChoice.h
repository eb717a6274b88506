//===- ExactChoice.h - Minima of the smallest numbers -----------*- C++ -*-===//
//
// The GPU compares denormal numbers as zeros, and its minimum or maximum gives
// the first of equal operands as it is: of two denormal ones perhaps the wrong
// one. Calls with this attribute mustn't; a zero will do.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_IR_METADATA_EXACTCHOICE_H
#define KCLC_IR_METADATA_EXACTCHOICE_H

namespace llvm::KGPU {
constexpr char ExactChoice[] = "kgpu.exact.choice";
} // namespace llvm::KGPU

#endif // KCLC_IR_METADATA_EXACTCHOICE_H
