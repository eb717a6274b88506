//===- AtomicScope.h - Memory scopes and types of atomics -------*- C++ -*-===//
//
// The scope of an atomic instruction, and the types of memory for which it
// orders accesses. Both are encoded as words in the name of its synchronisation
// scope:
//
//   fence syncscope("memory_scope_workgroup memory_type_image") acq_rel
//
// So LLVM's passes don't merge instructions that differ in them, and bitcode
// and the linker preserve them. Metadata wouldn't do: LLVM merges fences that
// only differ in metadata.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_IR_ATOMICSCOPE_H
#define KCLC_IR_ATOMICSCOPE_H

#include "llvm/IR/LLVMContext.h"

namespace llvm {
class Instruction;

/// The values are those of OpenCL's memory_scope constants, and also the IDs of
/// LLVM's synchronisation scopes.
enum SynchronizationScope : unsigned {
  FIRST_MEM_SCOPE = 0,
  MemoryScopeWorkItem = 0,
  MemoryScopeCrossThread = 1, ///< The default.
  MemoryScopeDevice = 2,
  MemoryScopeWorkGroup = 3,
  MemoryScopeAllSVMDevices = 4,
  MemoryScopeSubGroup = 5,
  MemoryScopeCrossInvocation = 6,
  NUM_MEM_SCOPE = 7
};

enum MemoryTypes : unsigned {
  MemoryTypeNone = 0,
  MemoryTypeUniform = 1,
  MemoryTypeSubgroup = 2,
  MemoryTypeWorkgroup = 4,
  MemoryTypeCrossWorkgroup = 8,
  MemoryTypeAtomicCounter = 16,
  MemoryTypeImage = 32,
  MemoryTypeOutput = 64,
};

/// The memory that a barrier or fence orders: its first argument.
enum FenceFlags : unsigned {
  FenceLocal = 1,
  FenceGlobal = 2,
  FenceImage = 4,
  FenceAll = FenceLocal | FenceGlobal | FenceImage
};

namespace KGPU {

/// Returns the scope for a new atomic instruction. Without \p Types it has the
/// default of its opcode, see getMemoryTypes().
SyncScope::ID getSyncScopeID(LLVMContext &Context, SynchronizationScope Scope,
                             unsigned Types = MemoryTypeNone);

// Both accept atomic loads and stores, atomicrmw, cmpxchg and fences.
SynchronizationScope getSynchScope(const Instruction &Atomic);
/// Returns a mask of MemoryTypes. The default is global memory
/// (MemoryTypeCrossWorkgroup), except for loads and stores, which order no
/// other accesses.
unsigned getMemoryTypes(const Instruction &Atomic);

/// Registers the scopes in a new context, so that they get the IDs above.
void registerMemoryScopes(LLVMContext &Context);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_IR_ATOMICSCOPE_H
