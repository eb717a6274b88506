//===- EmbeddedBuffer.h - Constant data embedded in a shader ----*- C++ -*-===//
//
// A constant buffer whose contents are named metadata of the module, and end up
// in the program object. In a binning shader it is that of the drawing shader,
// followed by a node for each literal of that shader, with its register.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_IR_METADATA_EMBEDDEDBUFFER_H
#define KCLC_IR_METADATA_EMBEDDEDBUFFER_H

#include "llvm/ADT/ArrayRef.h"
#include <vector>

namespace llvm {
class Module;

namespace KGPU {

std::vector<uint32_t> getEmbeddedBuffer(const Module &M);
/// Appends \p Words and returns their offset in the buffer, in words.
unsigned addToEmbeddedBuffer(Module &M, ArrayRef<uint32_t> Words);

/// Returns the end of the constant registers with those literals.
unsigned getDrawingLiteralsEnd(const Module &M);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_IR_METADATA_EMBEDDEDBUFFER_H
