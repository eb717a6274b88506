//===- Predication.h - Predicate small branches (if-conversion) -*- C++ -*-===//
//
// A wave executes both sides of a divergent branch anyway, one after the other.
// So this pass removes the branches around sides that are a single small block;
// with the option JoinPointFlag, the blocks can be much larger.
// Markers select the lanes that execute the following instructions: those whose
// predicate is false (predf) or true (predt), until the end of the region
// (prede):
//
//   br p0.x, #then          predf p0.x
//   ...                     ...
//   jump #end          =>   predt p0.x
// then:                     ...
//   ...                     prede p0.x
// end:
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_LATE_POSTLATENCY_PREDICATION_H
#define KCLC_CODEGEN_LATE_POSTLATENCY_PREDICATION_H

namespace llvm {
class MachineFunction;

namespace KGPU {
/// Predicates most branches whose sides are small single blocks (diamonds and
/// triangles), if the compile options allow it. Branches that are known to be
/// uniform are kept.
void predicateSmallRegions(MachineFunction &MF);
} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_LATE_POSTLATENCY_PREDICATION_H
