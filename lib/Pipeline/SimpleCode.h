//===- SimpleCode.h - Select shaders for the short pipeline -----*- C++ -*-===//

#ifndef KCLC_PIPELINE_SIMPLECODE_H
#define KCLC_PIPELINE_SIMPLECODE_H

namespace llvm {
class Module;

namespace KGPU {
struct CompileOptions;

/// Whether \p M can be compiled with fewer passes: a shader of one of the newer
/// graphics languages that consists of one short block, without instructions
/// that need the other passes.
bool takesShortPipeline(const Module &M, const CompileOptions &Opts);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_PIPELINE_SIMPLECODE_H
