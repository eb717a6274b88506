//===- OwnBuffer.h - A constant buffer that a shader brings -----*- C++ -*-===//
//
// Its words stand in named metadata, from which the program object gets them.
// In a shader that only sorts triangles these are of the one that draws them,
// with its literals behind the buffer: each has a node with its place.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_IR_METADATA_OWNBUFFER_H
#define KCLC_IR_METADATA_OWNBUFFER_H

#include "llvm/ADT/ArrayRef.h"
#include <vector>

namespace llvm {
class Module;

namespace KGPU {

std::vector<uint32_t> getOwnBuffer(const Module &M);
/// Returns where \p Words begin in the buffer, in words.
unsigned addToOwnBuffer(Module &M, ArrayRef<uint32_t> Words);

/// Behind the last constant register of those literals.
unsigned getDrawingLiteralsEnd(const Module &M);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_IR_METADATA_OWNBUFFER_H
