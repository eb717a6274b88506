//===- SimpleCode.h - Which shaders take the short pipeline -----*- C++ -*-===//

#ifndef KCLC_PIPELINE_SIMPLECODE_H
#define KCLC_PIPELINE_SIMPLECODE_H

namespace llvm {
class Module;

namespace KGPU {
struct CompileOptions;

/// Whether a shader of the newer graphics languages is one short block without
/// anything that passes outside the short pipeline would have to see to.
bool takesShortPipeline(const Module &M, const CompileOptions &Opts);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_PIPELINE_SIMPLECODE_H
