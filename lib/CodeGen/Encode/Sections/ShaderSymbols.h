//===- ShaderSymbols.h - Write records of shader inputs and outputs -------===//
//
// Writes records of the uniforms, inputs, outputs, constant buffers and
// textures of a shader, with properties such as the name, type, slot and
// registers. By these records, the driver connects the stages of a pipeline and
// initialises uniforms.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_ENCODE_SECTIONS_SHADERSYMBOLS_H
#define KCLC_CODEGEN_ENCODE_SECTIONS_SHADERSYMBOLS_H

#include "Formats/ObjectFormat.h"

namespace llvm {
class GlobalVariable;
struct KGPUEncodeContext;
namespace KGPU {
struct KGPUGregInfo;
}

/// Returns the type of the scalars in \p G.
KGPUArgDataType getDataType(const GlobalVariable &G);
KGPUArgDataType getScalarDataType(const Type &Ty);

/// Writes the record of a symbol, such as an input, output or uniform, into its
/// section. Also counts registers that the hardware accesses even if the code
/// doesn't.
void declareSymbol(KGPUEncodeContext &Context, const KGPU::KGPUGregInfo &Info,
                   const GlobalVariable &G);

/// Writes the records of a mesh shader's outputs for each vertex.
void declareMeshOutputs(KGPUEncodeContext &Context);
/// Writes which globals represent elements of others. Needs the records of all
/// inputs and outputs.
void declareMappings(KGPUEncodeContext &Context);

/// Writes the records of textures, and the properties that the module expects
/// of each. Code uses only their slots, so textures aren't among the globals in
/// registers.
void declareTextures(KGPUEncodeContext &Context);

} // namespace llvm

#endif // KCLC_CODEGEN_ENCODE_SECTIONS_SHADERSYMBOLS_H
