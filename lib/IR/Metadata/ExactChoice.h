//===- ExactChoice.h - Denormal-safe minimum and maximum --------*- C++ -*-===//
//
// The GPU compares denormals as zeros. Its minimum and maximum return the first
// of two equal operands unchanged, which may be the wrong one of two denormals.
// Calls with this attribute must return the right one, or zero.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_IR_METADATA_EXACTCHOICE_H
#define KCLC_IR_METADATA_EXACTCHOICE_H

namespace llvm::KGPU {
constexpr char ExactChoice[] = "kgpu.exact.choice";
} // namespace llvm::KGPU

#endif // KCLC_IR_METADATA_EXACTCHOICE_H
