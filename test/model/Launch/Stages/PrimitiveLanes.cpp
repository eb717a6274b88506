//===- PrimitiveLanes.cpp - The lanes that execute two stages -------------===//

#include "PrimitiveLanes.h"
#include "ShaderRuns.h"

using namespace model;

GroupLanes PrimitiveLanes::getGroup(unsigned NumPrimitives) const {
  GroupLanes Lanes;
  Lanes.Count = NumPrimitives * getCount();
  // The vertices of a primitive are in two waves, so that a missing barrier
  // shows.
  Lanes.PerWave = std::min(Lanes.Count / 2 + 1, MaxLanes);
  Lanes.Executes = [*this](unsigned Position, unsigned Lane) {
    return getVertex(Lane) < (Position ? NumOutputs : NumInputs);
  };
  return Lanes;
}

uint32_t PrimitiveLanes::getInput(const ShaderSymbol &S, unsigned Component,
                                  unsigned Lane) const {
  const unsigned InGroup = Lane / getCount(), Vertex = getVertex(Lane),
                 Primitive = getPrimitive(Lane),
                 InputVertex = Primitive * NumInputs + Vertex;
  switch (S.Usage) {
  case ShaderSymbol::MiscInput:
    return Vertex | InGroup << 8;
  case ShaderSymbol::VertexId:
    return InputVertex;
  case ShaderSymbol::PrimitiveId:
    return Primitive;
  default:
    return getAttribute(InputVertex, S.slot(Component));
  }
}
