//===- CodeSize.h - How long functions will be ------------------*- C++ -*-===//
//
// A division of 64 bits, or a sum over the lanes of a sub-group, is one
// instruction until late, and then a hundred. Who copies functions has to know.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_IR_CODESIZE_H
#define KCLC_IR_CODESIZE_H

namespace llvm {
class Function;

namespace KGPU {

/// The instructions of \p F, once those that no GPU has are written out. A
/// rough figure.
unsigned estimateCodeSize(const Function &F);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_IR_CODESIZE_H
