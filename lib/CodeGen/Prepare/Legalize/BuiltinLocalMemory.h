//===- BuiltinLocalMemory.h - Variables that built-in functions need ------===//
//
// Locks and exchanges between the work-items of a group use local memory that
// no source declares. This pass declares its variables where a program needs
// them. They have no value: the program object gives them a place.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_PREPARE_LEGALIZE_BUILTINLOCALMEMORY_H
#define KCLC_CODEGEN_PREPARE_LEGALIZE_BUILTINLOCALMEMORY_H

namespace llvm {
class ModulePass;

ModulePass *createBuiltinLocalMemoryPass();

} // namespace llvm

#endif // KCLC_CODEGEN_PREPARE_LEGALIZE_BUILTINLOCALMEMORY_H
