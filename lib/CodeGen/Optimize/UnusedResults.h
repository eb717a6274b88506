//===- UnusedResults.h - Results that nobody reads --------------*- C++ -*-===//
//
// Most programs count with atomic operations and don't read what was there
// before, and many read one component of a texel. The registers of such results
// would have to wait for the memory all the same before anybody else can have
// them.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_OPTIMIZE_UNUSEDRESULTS_H
#define KCLC_CODEGEN_OPTIMIZE_UNUSEDRESULTS_H

namespace llvm {
class MachineFunction;

namespace KGPU {

/// Takes the registers of such results away.
bool discardUnusedResults(MachineFunction &MF);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_OPTIMIZE_UNUSEDRESULTS_H
