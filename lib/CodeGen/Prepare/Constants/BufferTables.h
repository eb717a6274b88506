//===- BufferTables.h - Move constant tables to a constant buffer ---------===//
//
// The program object of newer shaders can contain a constant buffer, which the
// driver binds. A table for which there are no constant registers can be read
// from this buffer: otherwise every lane has to write it to its stack.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_PREPARE_CONSTANTS_BUFFERTABLES_H
#define KCLC_CODEGEN_PREPARE_CONSTANTS_BUFFERTABLES_H

namespace llvm {
class GlobalVariable;
class Module;

namespace KGPU {

/// Whether the program object can contain such a buffer.
bool hasEmbeddedBuffer(Module &M);

/// Moves \p G to the buffer. Returns false if that isn't possible, for example
/// because \p G has other uses than loads of single words.
bool moveToEmbeddedBuffer(GlobalVariable &G);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_PREPARE_CONSTANTS_BUFFERTABLES_H
