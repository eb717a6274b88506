//===- TessellationRun.cpp - Run a vertex, a hull and a domain shader -----===//
//
// The hull shader runs once for each control point that it creates. It writes
// control points, patch constants and factors to global memory, from which the
// domain shader reads them. The modules determine the layout; the model only
// reads the factors of each patch: those of the edges and then that of the
// inside. Uniforms have the addresses:
//
//   TESSELLATION_CONTROL_POINTS_LOCATION
//   TESSELLATION_PATCH_CONSTANT_LOCATION
//   TESSELLATION_TESS_FACTOR_LOCATION
//
// PrimitiveLanes.h describes the inputs of the first two shaders. Those of the
// domain shader are:
//
//   DOMAIN        the coordinates in the patch: u, v, and 1 - u - v
//   PRIMITIVEID   the number of the patch
//   MISCINPUT     as in PrimitiveLanes.h, if a geometry shader follows
//
// The model divides triangular patches evenly, by the factor of the inside. It
// drops a patch if an edge has no positive factor.
//
//===----------------------------------------------------------------------===//

#include "Arithmetic.h"
#include "GeometryRun.h"
#include "llvm/Support/Format.h"
#include <cmath>

using namespace llvm;
using namespace model;

/// The words that the record of a hull shader begins with.
enum HullWord : unsigned {
  LargestFactor,
  NumInputPoints,
  NumOutputPoints,
  ControlPointBytes, ///< Of a patch, as the following sizes.
  PatchConstantBytes,
  FactorBytes,
  OutputPrimitive,
  Domain
};

namespace {
constexpr unsigned NumPatches = 4;

/// The buffers through which the hull and the domain shader communicate.
class PatchMemory {
public:
  PatchMemory(const Shader &Hull, GlobalMemory &Memory);
  void bindTo(Shader &S) const;
  float getFactor(unsigned Patch, unsigned N) const;

private:
  struct Buffer {
    unsigned Usage; ///< Of the uniform with the address.
    uint64_t Address;
  };
  GlobalMemory &Memory;
  const unsigned BytesPerPatch;
  std::vector<Buffer> Buffers;
};

/// A vertex into which a patch is divided.
struct DomainPoint {
  uint32_t getInput(const ShaderSymbol &S, unsigned Component) const {
    return S.Usage == ShaderSymbol::PrimitiveId
               ? Patch
               : asBits(Coordinates[Component]);
  }

  unsigned Patch;
  float Coordinates[3];
};
} // namespace

PatchMemory::PatchMemory(const Shader &Hull, GlobalMemory &Memory)
    : Memory(Memory), BytesPerPatch(Hull.StageWords[FactorBytes]) {
  const auto Add = [&](unsigned Usage, const char *Name, unsigned Bytes) {
    // Not zeros, to detect missing stores.
    std::vector<uint8_t> Contents(NumPatches * Bytes, 0xCD);
    Buffers.push_back({Usage, Memory.allocate(Name, std::move(Contents))});
  };
  Add(ShaderSymbol::FactorsAddress, "factors", BytesPerPatch);
  Add(ShaderSymbol::ControlPointsAddress, "control points",
      Hull.StageWords[ControlPointBytes]);
  Add(ShaderSymbol::PatchConstantsAddress, "patch constants",
      Hull.StageWords[PatchConstantBytes]);
}

void PatchMemory::bindTo(Shader &S) const {
  for (const ShaderSymbol &Uniform : S.Uniforms)
    for (const Buffer &B : Buffers)
      if (Uniform.Usage == B.Usage)
        S.setAddress(Uniform.Name, B.Address);
}

float PatchMemory::getFactor(unsigned Patch, unsigned N) const {
  uint32_t Bits;
  memcpy(&Bits,
         &Memory.contents(Buffers[0].Address)[Patch * BytesPerPatch + 4 * N],
         4);
  return asFloat(Bits);
}

/// Adds the corners of the triangles into which \p Patch is divided.
static void divide(unsigned Patch, unsigned NumParts,
                   std::vector<DomainPoint> &Result) {
  const auto Add = [&](unsigned I, unsigned J) {
    const float U = float(I) / NumParts, V = float(J) / NumParts;
    Result.push_back({Patch, {U, V, 1 - U - V}});
  };
  for (unsigned I = 0; I < NumParts; ++I)
    for (unsigned J = 0; I + J < NumParts; ++J) {
      Add(I, J);
      Add(I + 1, J);
      Add(I, J + 1);
      if (I + J + 1 == NumParts)
        continue;
      Add(I + 1, J + 1);
      Add(I, J + 1);
      Add(I + 1, J);
    }
}

/// Divides all patches, and prints their factors.
static std::vector<DomainPoint> tessellate(const PatchMemory &Patches,
                                           float Largest, raw_ostream &OS) {
  std::vector<DomainPoint> Result;
  constexpr unsigned NumEdges = 3;
  for (unsigned Patch = 0; Patch < NumPatches; ++Patch) {
    OS << "factors[" << Patch << "] =";
    bool IsDropped = false;
    for (unsigned N = 0; N < NumEdges; ++N) {
      const float Factor = Patches.getFactor(Patch, N);
      OS << format(" %g", Factor);
      IsDropped |= !(Factor > 0);
    }
    const float Inside = Patches.getFactor(Patch, NumEdges);
    OS << format(" %g\n", Inside);
    if (!IsDropped)
      divide(Patch, std::ceil(std::max(1.0f, std::min(Inside, Largest))),
             Result);
  }
  return Result;
}

/// Runs the shaders that create the control points, for two patches at a time.
static std::string runPatches(Shader &ForVertices, Shader &ForPatches,
                              GlobalMemory &Memory, raw_ostream *Trace) {
  constexpr unsigned PatchesPerGroup = 2;
  PrimitiveLanes Patch = {ForPatches.StageWords[NumInputPoints],
                          ForPatches.StageWords[NumOutputPoints]};
  const auto Input = [&](const ShaderSymbol &S, unsigned C, unsigned L) {
    return Patch.getInput(S, C, L);
  };
  const auto Output = [](const ShaderSymbol &, unsigned, unsigned, uint32_t) {};
  std::string Problem;
  for (; Problem.empty() && Patch.FirstPrimitive < NumPatches;
       Patch.FirstPrimitive += PatchesPerGroup)
    Problem =
        runChain({&ForVertices, &ForPatches}, Patch.getGroup(PatchesPerGroup),
                 Input, Output, Memory, Trace);
  return Problem;
}

/// Runs a geometry shader for the triangles of \p Points.
static std::string emitPrimitives(Shader &ForPoints, Shader &ForPrimitives,
                                  ArrayRef<DomainPoint> Points,
                                  GlobalMemory &Memory, const ShaderOutput &Out,
                                  std::vector<Triangle> &Result) {
  const GeometryRun Run(ForPoints, ForPrimitives, Points.size() / 3);
  const PrimitiveLanes &Lanes = Run.getLanes();
  const auto Input = [&](const ShaderSymbol &S, unsigned C, unsigned L) {
    if (S.Usage == ShaderSymbol::MiscInput)
      return Lanes.getInput(S, C, L);
    return Points[3 * Lanes.getPrimitive(L) + Lanes.getVertex(L) % 3].getInput(
        S, C);
  };
  return Run.run(Input, Memory, Out, Result);
}

std::string model::runTessellation(MutableArrayRef<Shader> Shaders,
                                   const ShaderOutput &Out,
                                   std::vector<Triangle> &Result) {
  Shader &Hull = Shaders[1], &ForPoints = Shaders[2];
  constexpr unsigned Triangles = 2, NumFactors = 4;
  if (Hull.StageWords[Domain] != Triangles ||
      Hull.StageWords[FactorBytes] < NumFactors * sizeof(float) ||
      !Hull.StageWords[NumInputPoints] || !Hull.StageWords[NumOutputPoints])
    return Hull.File + " has no triangular patches in __kstr_HSMetaInfo";
  GlobalMemory Memory(false);
  const PatchMemory Patches(Hull, Memory);
  for (Shader &S : Shaders) {
    bindVertexResources(S, Memory);
    Patches.bindTo(S);
  }
  std::string Problem = runPatches(Shaders[0], Hull, Memory, Out.trace());
  if (!Problem.empty())
    return Problem;

  const std::vector<DomainPoint> Points =
      tessellate(Patches, asFloat(Hull.StageWords[LargestFactor]), Out.OS);
  if (Shaders.size() > 3)
    return emitPrimitives(ForPoints, Shaders[3], Points, Memory, Out, Result);
  const auto Input = [&](const ShaderSymbol &S, unsigned C, unsigned L) {
    return Points[L].getInput(S, C);
  };
  std::vector<Vertex> Vertices(Points.size());
  const auto Output = [&](const ShaderSymbol &S, unsigned C, unsigned L,
                          uint32_t Value) { Vertices[L].set(S, C, Value); };
  Problem = runChain(&ForPoints, {unsigned(Points.size())}, Input, Output,
                     Memory, Out.trace());
  if (!Problem.empty())
    return Problem;
  for (const Shader &S : Shaders)
    Out.printCycles(S);
  printVertices(ForPoints.Outputs, Vertices, Out.OS);
  for (unsigned N = 0; N < Vertices.size(); N += 3)
    Result.push_back({Vertices[N], Vertices[N + 1], Vertices[N + 2]});
  return "";
}
