//===- RewritePasses.h - Passes after register allocation -------*- C++ -*-===//
//
// Each pass is described in its file.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_REGALLOC_REWRITE_REWRITEPASSES_H
#define KCLC_CODEGEN_REGALLOC_REWRITE_REWRITEPASSES_H

namespace llvm {
class FunctionPass;

FunctionPass *createKGPULMSpillerPass();

FunctionPass *createKGPURegRewriterPass();

} // namespace llvm

#endif // KCLC_CODEGEN_REGALLOC_REWRITE_REWRITEPASSES_H
