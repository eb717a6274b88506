//===- GeometryRun.h - Run a geometry shader after another one --*- C++ -*-===//
//
// The waves of a vertex or domain shader continue with the geometry shader. The
// caller knows the inputs of the first one, which both can read.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_MODEL_GEOMETRYRUN_H
#define KCLC_MODEL_GEOMETRYRUN_H

#include "PrimitiveLanes.h"
#include "ShaderRuns.h"

namespace model {

class GeometryRun {
public:
  GeometryRun(Shader &ForVertices, Shader &ForPrimitives,
              unsigned NumPrimitives);

  const PrimitiveLanes &getLanes() const { return Primitive; }
  /// Prints the outputs of the vertices that the geometry shader emits, and
  /// adds their triangles to \p Result. Returns an error message, or an empty
  /// string.
  std::string run(GetInput Input, GlobalMemory &Memory, const ShaderOutput &Out,
                  std::vector<Triangle> &Result) const;

private:
  Shader &ForVertices, &ForPrimitives;
  const unsigned NumPrimitives;
  const PrimitiveLanes Primitive;
};

} // namespace model

#endif // KCLC_MODEL_GEOMETRYRUN_H
