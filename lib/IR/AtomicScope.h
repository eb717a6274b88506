//===- AtomicScope.h - Memory scopes and types of atomics -------*- C++ -*-===//
//
// Who must see the effect of an atomic instruction, and for which kinds of
// memory it orders accesses. Both are words of the instruction's
// synchronisation scope name, for instance
//
//   fence syncscope("memory_scope_workgroup memory_type_image") acq_rel
//
// so stock passes keep apart what differs in them (metadata would not do:
// fences that differ only in metadata are merged), and they survive bitcode
// and linking.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_IR_ATOMICSCOPE_H
#define KCLC_IR_ATOMICSCOPE_H

#include "llvm/IR/LLVMContext.h"

namespace llvm {
class Instruction;

/// The numbers are those of OpenCL's memory_scope constants and of LLVM's scope
/// identifiers.
enum SynchronizationScope : unsigned {
  FIRST_MEM_SCOPE = 0,
  MemoryScopeWorkItem = 0,
  MemoryScopeCrossThread = 1, ///< Where the source names no scope.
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

/// The memory that barriers and fences order, as their first argument says.
enum FenceFlags : unsigned {
  FenceLocal = 1,
  FenceGlobal = 2,
  FenceImage = 4,
  FenceAll = FenceLocal | FenceGlobal | FenceImage
};

namespace KGPU {

/// The scope to build an atomic instruction with. Without \p Types the
/// instruction gets the default of its kind, see getMemoryTypes().
SyncScope::ID getSyncScopeID(LLVMContext &Context, SynchronizationScope Scope,
                             unsigned Types = MemoryTypeNone);

/// Both take an atomic load, store, read-modify-write, compare-exchange or a
/// fence.
SynchronizationScope getSynchScope(const Instruction &Atomic);
/// A set of MemoryTypes. Unless it names others, an instruction orders global
/// memory (MemoryTypeCrossWorkgroup), and a load or store none.
unsigned getMemoryTypes(const Instruction &Atomic);

/// Gives the scopes their numbers in a fresh context.
void registerMemoryScopes(LLVMContext &Context);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_IR_ATOMICSCOPE_H
