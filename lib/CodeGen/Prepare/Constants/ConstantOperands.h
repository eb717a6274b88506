//===- ConstantOperands.h - Expand constant expressions in operands -------===//

#ifndef KCLC_CODEGEN_PREPARE_CONSTANTS_CONSTANTOPERANDS_H
#define KCLC_CODEGEN_PREPARE_CONSTANTS_CONSTANTOPERANDS_H

namespace llvm {
class Constant;
class Function;

namespace KGPU {
/// Replaces constant expressions with instructions before their user, or at the
/// end of the incoming block of a PHI: instruction selection doesn't support
/// such expressions, nor vectors that contain them.
bool legalizeConstantOperands(Function &F);

/// Whether \p C contains an expression with a vector as its result or operand.
/// Scalarization only splits instructions.
bool hasVectorOperations(const Constant &C);
} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_PREPARE_CONSTANTS_CONSTANTOPERANDS_H
