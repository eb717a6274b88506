//===- GeometryRun.cpp - Run a geometry shader after another one ----------===//
//
// The geometry shader runs once for each vertex that it may emit. It is called
// with the number of the vertex, and emits only that one: all lanes together
// emit the strips.
//
// The modules determine how the vertices are passed on in local memory. The
// model only defines the inputs in PrimitiveLanes.h, and a built-in output:
//
//   MISCOUTPUT    bit 0: the lane emits its vertex; bit 1: which ends the strip
//
//===----------------------------------------------------------------------===//

#include "GeometryRun.h"

using namespace llvm;
using namespace model;

/// The words that the record of a geometry shader begins with.
enum GeometryWord : unsigned {
  InstanceCount,
  NumInputVertices,
  InputPrimitive,
  OutputTopology,
  ExtraLocalMemory,
  MaxOutputVertices
};

namespace {
/// What a lane of the geometry shader emits.
struct EmittedVertex {
  enum : uint32_t { Exists = 1, EndsStrip = 2 };
  uint32_t Flags = 0;
  Vertex V;
};
} // namespace

/// Adds the triangles of the strips that a primitive has emitted.
static void addStrips(ArrayRef<EmittedVertex> Emitted,
                      std::vector<Triangle> &Result) {
  std::vector<Vertex> Strip;
  for (const EmittedVertex &E : Emitted) {
    if (!(E.Flags & EmittedVertex::Exists))
      continue;
    Strip.push_back(E.V);
    if (Strip.size() >= 3)
      Result.push_back({Strip.end()[-3], Strip.end()[-2], Strip.end()[-1]});
    if (E.Flags & EmittedVertex::EndsStrip)
      Strip.clear();
  }
}

GeometryRun::GeometryRun(Shader &ForVertices, Shader &ForPrimitives,
                         unsigned NumPrimitives)
    : ForVertices(ForVertices), ForPrimitives(ForPrimitives),
      NumPrimitives(NumPrimitives),
      Primitive{ForPrimitives.StageWords[NumInputVertices],
                ForPrimitives.StageWords[MaxOutputVertices]} {}

std::string GeometryRun::run(GetInput Input, GlobalMemory &Memory,
                             const ShaderOutput &Out,
                             std::vector<Triangle> &Result) const {
  if (!Primitive.NumInputs || !Primitive.NumOutputs)
    return ForPrimitives.File + " has no vertices in __kstr_GSMetaInfo";
  const GroupLanes Lanes = Primitive.getGroup(NumPrimitives);
  std::vector<EmittedVertex> Emitted(Lanes.Count);
  for (unsigned L = 0; L < Lanes.Count; ++L)
    if (Primitive.getVertex(L) < Primitive.NumOutputs)
      Emitted[L].Flags = EmittedVertex::Exists;
  const auto Output = [&](const ShaderSymbol &S, unsigned C, unsigned L,
                          uint32_t Value) {
    if (S.Usage == ShaderSymbol::MiscOutput)
      Emitted[L].Flags = Value;
    else
      Emitted[L].V.set(S, C, Value);
  };
  const std::string Problem = runChain({&ForVertices, &ForPrimitives}, Lanes,
                                       Input, Output, Memory, Out.trace());
  if (!Problem.empty())
    return Problem;
  Out.printCycles(ForVertices);
  Out.printCycles(ForPrimitives);
  std::vector<Vertex> Vertices;
  for (const EmittedVertex &E : Emitted)
    if (E.Flags & EmittedVertex::Exists)
      Vertices.push_back(E.V);
  std::vector<ShaderSymbol> Printed;
  copy_if(ForPrimitives.Outputs, std::back_inserter(Printed),
          [](const ShaderSymbol &S) {
            return S.Usage != ShaderSymbol::MiscOutput;
          });
  printVertices(Printed, Vertices, Out.OS);
  for (unsigned N = 0; N < NumPrimitives; ++N)
    addStrips(makeArrayRef(Emitted).slice(N * Primitive.getCount(),
                                          Primitive.NumOutputs),
              Result);
  return "";
}

std::string model::runGeometry(Shader &ForVertices, Shader &ForPrimitives,
                               const ShaderOutput &Out,
                               std::vector<Triangle> &Result) {
  const GeometryRun Run(ForVertices, ForPrimitives, /*NumPrimitives=*/2);
  GlobalMemory Memory(false);
  for (Shader *S : {&ForVertices, &ForPrimitives})
    bindVertexResources(*S, Memory);
  const auto Input = [&](const ShaderSymbol &S, unsigned C, unsigned L) {
    return Run.getLanes().getInput(S, C, L);
  };
  return Run.run(Input, Memory, Out, Result);
}
