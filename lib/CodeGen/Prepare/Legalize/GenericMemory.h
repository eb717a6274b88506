//===- GenericMemory.h - Accesses that find their memory at run time ------===//
//
// For chips that do not look at generic addresses themselves: every load and
// every atomic operation compares its address with the bounds of the local and
// private memory and then takes the way for one kind of memory.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_PREPARE_LEGALIZE_GENERICMEMORY_H
#define KCLC_CODEGEN_PREPARE_LEGALIZE_GENERICMEMORY_H

namespace llvm {
class FunctionPass;

namespace KGPU {
FunctionPass *createKGPUGenMemExpansionPass();
} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_PREPARE_LEGALIZE_GENERICMEMORY_H
