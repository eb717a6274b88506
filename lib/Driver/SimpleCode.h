//===- SimpleCode.h - Which shaders take the short pipeline -----*- C++ -*-===//

#ifndef KCLC_DRIVER_SIMPLECODE_H
#define KCLC_DRIVER_SIMPLECODE_H

namespace llvm {
class Module;
namespace KGPU {
struct CompileOptions;
}

/// Whether a shader of the newer graphics languages is one short block without
/// anything that the pipeline of small shaders leaves out.
bool IsSimpleCode(const Module &M, const KGPU::CompileOptions &Opts);

} // namespace llvm

#endif // KCLC_DRIVER_SIMPLECODE_H
