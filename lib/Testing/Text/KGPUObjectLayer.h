//===- KGPUObjectLayer.h - Machine code as an ELF object --------*- C++ -*-===//
//
// Shows tools that read ELF where a program's functions, lines and data are.
// The words themselves are zero: only the encoder of program objects makes
// them, of facts that this layer's instructions do not have.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_TESTING_TEXT_KGPUOBJECTLAYER_H
#define KCLC_TESTING_TEXT_KGPUOBJECTLAYER_H

/// Gives both targets what writes such objects. Idempotent.
void LLVMInitializePavixObjectLayer();

#endif // KCLC_TESTING_TEXT_KGPUOBJECTLAYER_H
