//===- VectorInstructions.h - Expand component-wise instructions ----------===//
//
// Expands VECTORr, which applies the same operation to up to four elements at
// once, to one instruction for each element, or for SCALErrr to a single one
// that repeats. The instructions are ordered so that none overwrites a source
// that a later one reads. For cycles, a result is written to a temporary
// register first:
//
//   (r0.x, r0.y) = (r0.y + r1.x, r0.x + r1.y)     =>     tmp = r0.y + r1.x
//                                                        r0.y = r0.x + r1.y
//                                                        r0.x = tmp
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_REGALLOC_REWRITE_VECTORINSTRUCTIONS_H
#define KCLC_CODEGEN_REGALLOC_REWRITE_VECTORINSTRUCTIONS_H

namespace llvm {
class MachineInstr;

namespace KGPU {
/// Expands \p MI, a VECTORr. All elements read the registers as they were
/// before \p MI. Later passes merge the instructions if possible.
void lowerVectorInstr(MachineInstr &MI);
} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_REGALLOC_REWRITE_VECTORINSTRUCTIONS_H
