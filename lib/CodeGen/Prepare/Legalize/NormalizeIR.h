//===- NormalizeIR.h - Only what the code generator knows -------*- C++ -*-===//
//
//   %r = call @llvm.fshl(%a, %a, %n)  =>  %x = shl %a, (and %n, 31)
//                                         %y = lshr %a, (and (sub 0, %n), 31)
//                                         %r = or %x, %y
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_PREPARE_LEGALIZE_NORMALIZEIR_H
#define KCLC_CODEGEN_PREPARE_LEGALIZE_NORMALIZEIR_H

namespace llvm {
class FunctionPass;

/// Replaces what LLVM's passes like to write and the GPU has in another form.
FunctionPass *createNormalizeIRPass();

} // namespace llvm

#endif // KCLC_CODEGEN_PREPARE_LEGALIZE_NORMALIZEIR_H
