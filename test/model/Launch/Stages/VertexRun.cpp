//===- VertexRun.cpp - Run a vertex shader and print its outputs ----------===//

#include "Arithmetic.h"
#include "ShaderRuns.h"
#include "llvm/Support/Format.h"

using namespace llvm;
using namespace model;

uint32_t model::getAttribute(unsigned Vertex, unsigned Slot) {
  // Positions and texture coordinates of two triangles, which form a square.
  static constexpr float Attributes[6][8] = {
      {-0.9f, -1.8f, 0, 1, 0, 0}, {0.9f, -1.8f, 0, 1, 2, 0},
      {-0.9f, 1.8f, 0, 1, 0, 2},  {-0.9f, 1.8f, 0, 1, 0, 2},
      {0.9f, -1.8f, 0, 1, 2, 0},  {0.9f, 1.8f, 0, 1, 2, 2}};
  return asBits(Attributes[Vertex % std::size(Attributes)][Slot]);
}

void model::bindVertexResources(Shader &S, GlobalMemory &Memory) {
  static constexpr float HalfHeight[16] = {1, 0, 0, 0, 0, 0.5f, 0, 0,
                                           0, 0, 1, 0, 0, 0,    0, 1};
  const auto *Bytes = reinterpret_cast<const uint8_t *>(HalfHeight);
  S.P.ConstantBuffers = {
      Memory.allocate("matrix", {Bytes, Bytes + sizeof HalfHeight})};
  bindTextures(S);
}

void Vertex::set(const ShaderSymbol &S, unsigned Component, uint32_t Value) {
  (S.Usage == ShaderSymbol::Position ? Position[Component]
                                     : Varyings[S.slot(Component)]) =
      asFloat(Value);
}

void model::printVertices(ArrayRef<ShaderSymbol> Outputs,
                          ArrayRef<Vertex> Vertices, raw_ostream &OS) {
  for (const ShaderSymbol &Symbol : Outputs)
    for (unsigned N = 0; N < Vertices.size(); ++N) {
      OS << Symbol.Name << "[" << N << "] =";
      const float *Values = Symbol.Usage == ShaderSymbol::Position
                                ? Vertices[N].Position
                                : &Vertices[N].Varyings[Symbol.slot(0)];
      for (unsigned C = 0; C < Symbol.NumComponents; ++C)
        OS << format(" %g", Values[C]);
      OS << "\n";
    }
}

std::string model::runVertices(Shader &S, const ShaderOutput &Out,
                               Triangle &Result) {
  GlobalMemory Memory(false);
  bindVertexResources(S, Memory);
  const auto Input = [](const ShaderSymbol &Symbol, unsigned C, unsigned L) {
    return getAttribute(L, Symbol.slot(C));
  };
  const auto Output = [&](const ShaderSymbol &Symbol, unsigned C, unsigned L,
                          uint32_t Value) { Result[L].set(Symbol, C, Value); };
  const std::string Problem = runChain(&S, {unsigned(Result.size())}, Input,
                                       Output, Memory, Out.trace());
  if (!Problem.empty())
    return Problem;
  Out.printCycles(S);
  printVertices(S.Outputs, Result, Out.OS);
  return "";
}
