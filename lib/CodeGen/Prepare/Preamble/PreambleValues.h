//===- PreambleValues.h - What preambles can compute ------------*- C++ -*-===//
//
// Addresses and descriptors that copies of memory need before the shader's
// own work begins.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_PREPARE_PREAMBLE_PREAMBLEVALUES_H
#define KCLC_CODEGEN_PREPARE_PREAMBLE_PREAMBLEVALUES_H

#include "llvm/IR/IRBuilder.h"

namespace llvm {
namespace KGPU {

class BoundResources;

/// Whether \p V comes from constant registers and constant buffers alone, which
/// must be there by \p Resources.
bool isAvailableInPreamble(const Value &V, const BoundResources &Resources);

/// Computes \p V, which is known early, once more where \p B stands.
Value *cloneComputation(Value &V, IRBuilder<> &B);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_PREPARE_PREAMBLE_PREAMBLEVALUES_H
