//===- PreambleValues.h - Clone address computations to the preamble ------===//
//
// Copies of memory to constant registers run in the preamble, and so must the
// computation of their addresses and descriptors.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_PREPARE_PREAMBLE_PREAMBLEVALUES_H
#define KCLC_CODEGEN_PREPARE_PREAMBLE_PREAMBLEVALUES_H

#include "llvm/IR/IRBuilder.h"

namespace llvm {
namespace KGPU {

class BoundResources;

/// Whether \p V only depends on constants, constant registers and constant
/// buffers that are bound according to \p Resources.
bool isAvailableInPreamble(const Value &V, const BoundResources &Resources);

/// Clones \p V, which has to be available in the preamble, with all its
/// operands to the insertion point of \p B.
Value *cloneComputation(Value &V, IRBuilder<> &B);

/// Copies \p Count of the constants that shaders share, from \p First on, to
/// the registers of \p Data. Inserts the copy in each entry function of \p M,
/// whose preamble will execute it: no other code can do that.
void copySharedConstants(Module &M, GlobalVariable &Data, unsigned First,
                         unsigned Count);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_PREPARE_PREAMBLE_PREAMBLEVALUES_H
