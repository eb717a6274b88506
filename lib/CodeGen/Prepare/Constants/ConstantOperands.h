//===- ConstantOperands.h - Instructions instead of constant expressions --===//

#ifndef KCLC_CODEGEN_PREPARE_CONSTANTS_CONSTANTOPERANDS_H
#define KCLC_CODEGEN_PREPARE_CONSTANTS_CONSTANTOPERANDS_H

namespace llvm {
class Function;

namespace KGPU {
/// Selection reads no constant expressions, also not as elements of vectors.
/// Each becomes an instruction in front of its user, for a PHI node at the end
/// of the block that the value comes from.
bool legalizeConstantOperands(Function &F);
} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_PREPARE_CONSTANTS_CONSTANTOPERANDS_H
