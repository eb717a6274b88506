//===- ConvertMetadata.h - Combine calls for components ---------*- C++ -*-===//
//
// Selection gives neighbouring registers to what a combine call takes. Such
// calls keep their arguments alive and in one block, so there are none before
// all other passes have run: until then, marks (VectorPlace) say which scalars
// belong together.
//
//   %y = fadd %a, 2.0, !combine !{%v, 1}      %y = fadd %a, 2.0
//   %x = fadd %a, 1.0, !combine !{%v, 0}  =>  %x = fadd %a, 1.0
//                                             call @llvm.kgpu.fcombine2(%x, %y)
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_PREPARE_SELECTION_CONVERTMETADATA_H
#define KCLC_CODEGEN_PREPARE_SELECTION_CONVERTMETADATA_H

namespace llvm {
class FunctionPass;

FunctionPass *createConvertMetadataPass();

} // namespace llvm

#endif // KCLC_CODEGEN_PREPARE_SELECTION_CONVERTMETADATA_H
