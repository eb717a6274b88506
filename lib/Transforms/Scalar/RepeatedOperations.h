//===- RepeatedOperations.h - Common subexpressions of several blocks -----===//

#ifndef KCLC_TRANSFORMS_SCALAR_REPEATEDOPERATIONS_H
#define KCLC_TRANSFORMS_SCALAR_REPEATEDOPERATIONS_H

namespace llvm {
class FunctionPass;

FunctionPass *createRepeatedOperationsPass();

} // namespace llvm

#endif // KCLC_TRANSFORMS_SCALAR_REPEATEDOPERATIONS_H
