//===- ShaderRuns.h - Run the shaders of a pipeline and print results -----===//
//
// The parts of run-shader that do what an application and its driver would do
// for each kind of shader. All functions return an error message, or an empty
// string.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_MODEL_SHADERRUNS_H
#define KCLC_MODEL_SHADERRUNS_H

#include "ShaderChain.h"

namespace model {

struct ShaderOutput {
  llvm::raw_ostream &OS;
  bool HasCycles = false, HasTrace = false;

  llvm::raw_ostream *trace() const { return HasTrace ? &OS : nullptr; }
  /// Prints the cycles of \p S, which has run, if requested.
  void printCycles(const Shader &S) const;
};

/// Binds the textures and samplers that all tests have.
void bindTextures(Shader &S);

/// Runs a compute shader with the buffers src and dst, which initially contain
/// the same numbers, and prints a few elements of dst. src is also writable
/// buffer 0, constant buffer 0 and a texture, and dst is writable buffer 1.
std::string runCompute(Shader &S, const ShaderOutput &Out);

/// Returns an attribute of a vertex. Slots 0 to 3 have its position, 4 and 5
/// its texture coordinates.
uint32_t getAttribute(unsigned Vertex, unsigned Slot);
/// Binds the textures, and a matrix that halves y as constant buffer 0.
void bindVertexResources(Shader &S, GlobalMemory &Memory);

/// The outputs of a vertex that the next stage interpolates, by slot.
struct Vertex {
  /// For the outputs in all full and half registers.
  static constexpr unsigned NumSlots = 2 * 192;
  float Position[4] = {0, 0, 0, 1};
  float Varyings[NumSlots] = {};

  /// Stores an output of the last shader before the pixel shader.
  void set(const ShaderSymbol &S, unsigned Component, uint32_t Value);
};
using Triangle = std::array<Vertex, 3>;

/// Prints \p Outputs of each vertex.
void printVertices(llvm::ArrayRef<ShaderSymbol> Outputs,
                   llvm::ArrayRef<Vertex> Vertices, llvm::raw_ostream &OS);

/// Runs a vertex shader for a triangle, and prints its outputs.
std::string runVertices(Shader &S, const ShaderOutput &Out, Triangle &Result);

/// Runs a vertex and a geometry shader for two triangles, and prints the
/// outputs of the vertices that the geometry shader emits.
std::string runGeometry(Shader &ForVertices, Shader &ForPrimitives,
                        const ShaderOutput &Out, std::vector<Triangle> &Result);

/// Runs a vertex, a hull and a domain shader for four patches, and a geometry
/// shader if there is one for the triangles into which the patches are divided.
/// Prints the outputs of their vertices.
std::string runTessellation(llvm::MutableArrayRef<Shader> Shaders,
                            const ShaderOutput &Out,
                            std::vector<Triangle> &Result);

/// Draws \p Triangles with a pixel shader, and prints the picture.
std::string drawTriangles(Shader &S, llvm::ArrayRef<Triangle> Triangles,
                          const ShaderOutput &Out);

/// Runs the shaders of a pipeline, in its order.
std::string runPipeline(llvm::MutableArrayRef<Shader> Shaders,
                        const ShaderOutput &Out);

} // namespace model

#endif // KCLC_MODEL_SHADERRUNS_H
