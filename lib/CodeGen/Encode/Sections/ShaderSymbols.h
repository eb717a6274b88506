//===- ShaderSymbols.h - What a shader reads and writes ---------*- C++ -*-===//
//
// The driver connects the stages of a pipeline and fills uniforms by the names,
// the slots and the registers that the symbol records give.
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

/// How the driver should understand \p G: the kind of its scalars.
KGPUArgDataType getDataType(const GlobalVariable &G);
KGPUArgDataType getScalarDataType(const Type &Ty);

/// Writes the record of an input, an output or a uniform into its section, and
/// counts its registers: the hardware fills and reads them even where the code
/// does not.
void declareSymbol(KGPUEncodeContext &Context, const KGPU::KGPUGregInfo &Info,
                   const GlobalVariable &G);

/// Writes what the producer of the module says about globals that others stand
/// for. Needs all symbols.
/// What a mesh shader writes for each vertex.
void declareMeshOutputs(KGPUEncodeContext &Context);
/// Which globals stand for elements of others.
void declareMappings(KGPUEncodeContext &Context);

/// Writes the records of textures, and what the module expects of each. Code
/// knows them by their slots alone, so none has a place among the globals.
void declareTextures(KGPUEncodeContext &Context);

} // namespace llvm

#endif // KCLC_CODEGEN_ENCODE_SECTIONS_SHADERSYMBOLS_H
