//===- ConstantOperands.h - Instructions instead of constant expressions --===//

#ifndef KCLC_CODEGEN_PREPARE_CONSTANTS_CONSTANTOPERANDS_H
#define KCLC_CODEGEN_PREPARE_CONSTANTS_CONSTANTOPERANDS_H

namespace llvm {
class Constant;
class Function;

namespace KGPU {
/// Selection reads no constant expressions, also not as elements of vectors.
/// Each becomes an instruction in front of its user, for a PHI node at the end
/// of the block that the value comes from.
bool legalizeConstantOperands(Function &F);

/// Whether \p C is computed from vectors: what splits their instructions into
/// elements doesn't look into constants.
bool hasVectorOperations(const Constant &C);
} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_PREPARE_CONSTANTS_CONSTANTOPERANDS_H
