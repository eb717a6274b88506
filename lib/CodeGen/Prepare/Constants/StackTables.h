//===- StackTables.h - Copy constant tables of shaders to the stack -------===//
//
// Shaders have no runtime that copies constant data to memory. A table that
// moves neither to constant registers nor to a constant buffer is written to
// the stack when the shader starts.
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
/// \p IsReadable, loops can load from \p G, and replace large copies.
void expandCopies(GlobalVariable &G, bool IsReadable);

/// Replaces \p G with a copy on the stack of each function that reads it. Ends
/// the request if \p G has other uses than loads.
void copyToStack(GlobalVariable &G);

/// If a pointer may point either to \p G, a table in private memory, or to a
/// variable, replaces \p G with a variable in each function, which a memcpy
/// from \p G initialises. Returns false if there is no such pointer.
bool separateFromVariables(GlobalVariable &G);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_PREPARE_CONSTANTS_STACKTABLES_H
