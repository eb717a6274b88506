//===- StackTables.h - Copy constant tables of shaders to the stack -------===//
//
// Shaders have no runtime that copies constant data to memory. If a table moves
// neither to constant registers nor to a constant buffer, each function that
// loads from it starts with stores of the table to its own stack.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_PREPARE_CONSTANTS_STACKTABLES_H
#define KCLC_CODEGEN_PREPARE_CONSTANTS_STACKTABLES_H

namespace llvm {
class GlobalVariable;

namespace KGPU {

/// Whether \p G is constant and has an initialiser, unlike inputs of the
/// shader.
bool isTable(const GlobalVariable &G);

/// Replaces each memcpy of the whole of \p G with stores of its contents. With
/// \p IsReadable, \p G moves to constant registers or to a constant buffer:
/// then a loop that loads from \p G can replace a large memcpy.
void expandCopies(GlobalVariable &G, bool IsReadable);

/// Replaces \p G with a copy on the stack of each function that reads it. It is
/// an internal error if \p G has other uses than loads.
void copyToStack(GlobalVariable &G);

/// Checks whether \p G, a table in private memory, has uses that need a
/// variable on the stack, such as a select between \p G and a variable. If so,
/// each function gets a variable that a memcpy from \p G initialises, and uses
/// it instead of \p G. Returns false if there are no such uses.
bool separateFromVariables(GlobalVariable &G);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_PREPARE_CONSTANTS_STACKTABLES_H
