//===- IndexedElements.h - Keep passes off indexed vectors ------*- C++ -*-===//

#ifndef KCLC_CODEGEN_OPTIMIZE_INDEXEDELEMENTS_H
#define KCLC_CODEGEN_OPTIMIZE_INDEXEDELEMENTS_H

namespace llvm {
class FunctionPass;

/// Between one with \p Begin and one without, the infrastructure's
/// optimisations skip functions that index their registers.
FunctionPass *createIndexedElementsGuard(bool Begin);

} // namespace llvm

#endif // KCLC_CODEGEN_OPTIMIZE_INDEXEDELEMENTS_H
