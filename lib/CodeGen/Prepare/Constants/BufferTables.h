//===- BufferTables.h - Tables in a constant buffer -------------*- C++ -*-===//
//
// Newer shaders can bring a constant buffer with them, which their driver
// binds. A table that finds no place in constant registers is read from there,
// instead of being written to the stack by every lane.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_PREPARE_CONSTANTS_BUFFERTABLES_H
#define KCLC_CODEGEN_PREPARE_CONSTANTS_BUFFERTABLES_H

namespace llvm {
class GlobalVariable;
class Module;

namespace KGPU {

/// Whether the program can bring such a buffer.
bool hasOwnBuffer(Module &M);

/// False if the program has no such buffer, or reads \p G in other ways than
/// word by word.
bool moveToOwnBuffer(GlobalVariable &G);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_PREPARE_CONSTANTS_BUFFERTABLES_H
