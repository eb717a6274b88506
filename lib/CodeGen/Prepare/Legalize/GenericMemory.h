//===- GenericMemory.h - Accesses that find their memory at run time ------===//
//
// For chips that do not look at generic addresses themselves: every load and
// every atomic operation compares its address with the bounds of the local and
// private memory and then takes the path for one kind of memory.
//
//   %v = load i32, i32 addrspace(4)* %p
//
// becomes
//
//     br %is.local, label %l, label %not.l
//   l:
//     %a = load i32, i32 addrspace(3)* %p.l
//     br label %end
//   not.l:
//     br %is.private, label %p, label %g
//     ...
//   end:
//     %v = phi [ %a, %l ], [ %b, %p ], [ %c, %g ]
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
