//===- OwnBuffer.h - A constant buffer that a shader brings -----*- C++ -*-===//
//
// Its words stand in named metadata, from which the program object gets them.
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

} // namespace KGPU
} // namespace llvm

#endif // KCLC_IR_METADATA_OWNBUFFER_H
