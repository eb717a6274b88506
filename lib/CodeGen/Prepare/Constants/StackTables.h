//===- StackTables.h - Tables of shaders in private memory ------*- C++ -*-===//
//
// Nobody fills memory with the constant data of a shader. What finds no place
// in constant registers is written to the stack when the shader starts.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_PREPARE_CONSTANTS_STACKTABLES_H
#define KCLC_CODEGEN_PREPARE_CONSTANTS_STACKTABLES_H

namespace llvm {
class GlobalVariable;

namespace KGPU {

/// Whether \p G is data that nobody writes, and no input of the shader.
bool isTable(const GlobalVariable &G);

/// Replaces copies of all of \p G by stores of what it holds. Large ones become
/// loops, if \p HasPlace says that those can read it.
void expandCopies(GlobalVariable &G, bool HasPlace);

/// Lets every function that reads \p G have its own copy. Ends the request if
/// anything else happens with its address.
void copyToStack(GlobalVariable &G);

/// Where an address leads to the private table \p G or to a variable, lets
/// functions read a variable that begins as a copy. False if there is none.
bool separateFromVariables(GlobalVariable &G);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_PREPARE_CONSTANTS_STACKTABLES_H
