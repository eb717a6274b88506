//===- AtomicCoalesce.h - One atomic access for four lanes ------*- C++ -*-===//
//
// Where all lanes change one word of local memory, four neighbours first put
// together what they add, and one of them does it for all.
//
//   call @llvm.atomic.load.add(%p, %x)
//
// becomes
//
//     ; %sum of %x from four lanes, by shuffles
//     %first = icmp eq (and %lane, 3), 0
//     %some = icmp ne %sum, 0
//     br (and %first, %some), %add, %next
//   add:
//     call @llvm.atomic.load.add(%p, %sum)
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_TRANSFORMS_LOCALMEMORY_ATOMICCOALESCE_H
#define KCLC_TRANSFORMS_LOCALMEMORY_ATOMICCOALESCE_H

namespace llvm {
class FunctionPass;

/// Does nothing unless the module's `kgpu.workgroup.size` promises groups in
/// which no four lanes are incomplete.
FunctionPass *createAtomicCoalescePass();

} // namespace llvm

#endif // KCLC_TRANSFORMS_LOCALMEMORY_ATOMICCOALESCE_H
