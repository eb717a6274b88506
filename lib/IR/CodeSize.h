//===- CodeSize.h - Estimate code size from IR ------------------*- C++ -*-===//
//
// Some IR instructions are expanded late: a 64-bit division or a sub-group
// reduction becomes many machine instructions. Passes that duplicate functions
// have to consider that.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_IR_CODESIZE_H
#define KCLC_IR_CODESIZE_H

namespace llvm {
class Function;

namespace KGPU {

/// Returns the approximate number of machine instructions in \p F.
unsigned estimateCodeSize(const Function &F);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_IR_CODESIZE_H
