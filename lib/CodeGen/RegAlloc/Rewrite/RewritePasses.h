//===- RewritePasses.h - From virtual to physical registers -----*- C++ -*-===//
//
// Each is described at the head of its own file.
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
