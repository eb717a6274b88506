//===- PrimitiveLanes.h - The lanes that execute two stages -----*- C++ -*-===//
//
// Each primitive or patch has a range of lanes, in which the first shader runs
// once for each vertex, and then the next one once for each vertex that it may
// produce.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_MODEL_PRIMITIVELANES_H
#define KCLC_MODEL_PRIMITIVELANES_H

#include "ShaderChain.h"

namespace model {

struct PrimitiveLanes {
  unsigned getCount() const { return std::max(NumInputs, NumOutputs); }
  unsigned getVertex(unsigned Lane) const { return Lane % getCount(); }
  unsigned getPrimitive(unsigned Lane) const {
    return FirstPrimitive + Lane / getCount();
  }
  /// Returns the lanes of \p NumPrimitives. More than two are in at least two
  /// waves.
  GroupLanes getGroup(unsigned NumPrimitives) const;
  /// Returns the value of a vertex shader's input:
  ///   MISCINPUT     the number of the vertex, and 256 times that of the
  ///                 primitive in its group
  ///   VERTEXID      the number of the input vertex
  ///   PRIMITIVEID   the number of the primitive
  /// Others are attributes.
  uint32_t getInput(const ShaderSymbol &S, unsigned Component,
                    unsigned Lane) const;

  unsigned NumInputs, NumOutputs; ///< Vertices of a primitive.
  unsigned FirstPrimitive = 0;    ///< Of the group.
};

} // namespace model

#endif // KCLC_MODEL_PRIMITIVELANES_H
