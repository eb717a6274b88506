//===- SSADestruction.h - When PHI nodes go before allocation ---*- C++ -*-===//

#ifndef KCLC_DRIVER_SSADESTRUCTION_H
#define KCLC_DRIVER_SSADESTRUCTION_H

#include "Chip/ModuleInfo.h"

namespace llvm {

/// The global allocator takes PHI nodes as they are, which costs moves on
/// critical edges. Whether the shader has so many of those that plain copies
/// are better, and so little register pressure that they do no harm.
bool shouldDestroySSA(const Module &M, LLVM_Shader_Type Type);

} // namespace llvm

#endif // KCLC_DRIVER_SSADESTRUCTION_H
