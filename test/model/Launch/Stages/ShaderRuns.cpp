//===- ShaderRuns.cpp - Run the shaders of a pipeline in their order ------===//

#include "ShaderRuns.h"
#include "Chip/Occupancy.h"
#include "CycleReport.h"

using namespace llvm;
using namespace model;
using Stage = Shader::Stage;

void ShaderOutput::printCycles(const Shader &S) const {
  if (!HasCycles)
    return;
  OS << S.File << ": ";
  model::printCycles(S.Cycles,
                     {unsigned(S.P.Code.size()), S.P.StackSize, S.NumRegisters,
                      KGPU::getNumWaves(S.NumRegisters, KGPU::Wavesize_Single)},
                     OS);
  OS << "\n";
}

/// Runs all shaders before the pixel shader.
static std::string runPrimitives(MutableArrayRef<Shader> Shaders,
                                 const ShaderOutput &Out,
                                 std::vector<Triangle> &Result) {
  if (Shaders.size() == 1) {
    if (Shaders[0].TheStage == Stage::Pixel)
      return "a pixel shader needs a vertex shader before it";
    Result.resize(1);
    return runVertices(Shaders[0], Out, Result[0]);
  }
  if (Shaders.size() == 2 && Shaders[0].TheStage == Stage::Vertex &&
      Shaders[1].TheStage == Stage::Geometry)
    return runGeometry(Shaders[0], Shaders[1], Out, Result);
  if (Shaders.size() >= 3 && Shaders[0].TheStage == Stage::Vertex &&
      Shaders[1].TheStage == Stage::Hull &&
      Shaders[2].TheStage == Stage::Domain &&
      (Shaders.size() == 3 ||
       (Shaders.size() == 4 && Shaders[3].TheStage == Stage::Geometry)))
    return runTessellation(Shaders, Out, Result);
  return "running these stages in this order is not supported";
}

std::string model::runPipeline(MutableArrayRef<Shader> Shaders,
                               const ShaderOutput &Out) {
  if (Shaders.size() == 1 && Shaders[0].TheStage == Stage::Compute)
    return runCompute(Shaders[0], Out);
  const bool Draws =
      Shaders.size() > 1 && Shaders.back().TheStage == Stage::Pixel;
  std::vector<Triangle> Triangles;
  const std::string Problem =
      runPrimitives(Shaders.drop_back(Draws), Out, Triangles);
  if (!Problem.empty() || !Draws)
    return Problem;
  return drawTriangles(Shaders.back(), Triangles, Out);
}
