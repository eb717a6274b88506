//===- AtomicResults.h - Atomic operations without a result -----*- C++ -*-===//
//
// Most programs count with atomic operations and don't read what was there
// before. Its register would have to wait for the memory all the same before
// anybody else can have it.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_OPTIMIZE_ATOMICRESULTS_H
#define KCLC_CODEGEN_OPTIMIZE_ATOMICRESULTS_H

namespace llvm {
class MachineFunction;

namespace KGPU {

/// Takes the registers of results away that nobody reads.
bool discardAtomicResults(MachineFunction &MF);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_OPTIMIZE_ATOMICRESULTS_H
