//===- PixelRun.cpp - Draw triangles with a pixel shader ------------------===//

#include "Arithmetic.h"
#include "ShaderRuns.h"

using namespace llvm;
using namespace model;

namespace {
/// 8 x 8 pixels in quads, with a lane for each pixel.
class Picture {
public:
  explicit Picture(const Triangle &V);

  static constexpr unsigned Side = 8;
  static unsigned getX(unsigned Lane) {
    return Lane / 4 % (Side / 2) * 2 + Lane % 2;
  }
  static unsigned getY(unsigned Lane) {
    return Lane / 4 / (Side / 2) * 2 + Lane / 2 % 2;
  }

  /// Returns a built-in input of a pixel.
  uint32_t getInput(const ShaderSymbol &S, unsigned Component,
                    unsigned Lane) const;

  /// The perspective-correct weights of the vertices for each pixel.
  float Weights[Side * Side][3];
  /// The last component of the position, by which the others are divided.
  float PositionW[Side * Side];
  bool IsInside[Side * Side];
};
} // namespace

Picture::Picture(const Triangle &V) {
  float X[3], Y[3];
  for (unsigned N = 0; N < 3; ++N) {
    X[N] = (V[N].Position[0] / V[N].Position[3] + 1) / 2 * Side;
    Y[N] = (V[N].Position[1] / V[N].Position[3] + 1) / 2 * Side;
  }
  const float Area =
      (X[1] - X[0]) * (Y[2] - Y[0]) - (X[2] - X[0]) * (Y[1] - Y[0]);
  for (unsigned L = 0; L < Side * Side; ++L) {
    const float PX = getX(L) + 0.5f - X[0], PY = getY(L) + 0.5f - Y[0];
    float *W = Weights[L];
    W[1] = (PX * (Y[2] - Y[0]) - (X[2] - X[0]) * PY) / Area;
    W[2] = ((X[1] - X[0]) * PY - PX * (Y[1] - Y[0])) / Area;
    W[0] = 1 - W[1] - W[2];
    IsInside[L] = W[0] >= 0 && W[1] >= 0 && W[2] >= 0;
    float Sum = 0;
    for (unsigned N = 0; N < 3; ++N)
      Sum += W[N] /= V[N].Position[3];
    for (unsigned N = 0; N < 3; ++N)
      W[N] /= Sum;
    PositionW[L] = 1 / Sum;
  }
}

uint32_t Picture::getInput(const ShaderSymbol &S, unsigned Component,
                           unsigned Lane) const {
  constexpr unsigned Sample = 2;
  switch (S.Usage) {
  case ShaderSymbol::SampleIndex:
    return Sample;
  case ShaderSymbol::CentreW:
    return asBits(PositionW[Lane]);
  default:
    return asBits(Weights[Lane][Component + 1]);
  }
}

/// Draws \p V over the previous contents of \p Rows.
static std::string draw(Shader &S, const Triangle &V, GlobalMemory &Memory,
                        std::vector<std::string> &Rows, raw_ostream *Trace) {
  S.P.Triangle.clear();
  for (unsigned N = 0; N < Vertex::NumSlots; ++N)
    S.P.Triangle.push_back({V[0].Varyings[N],
                            V[1].Varyings[N] - V[0].Varyings[N],
                            V[2].Varyings[N] - V[0].Varyings[N]});
  const Picture Pixels(V);
  constexpr unsigned NumPixels = Picture::Side * Picture::Side;
  // Discarded pixels have no colour.
  std::string Colours(NumPixels, 'x');
  unsigned Channels[NumPixels] = {};
  const auto Input = [&](const ShaderSymbol &Symbol, unsigned C, unsigned L) {
    return Pixels.getInput(Symbol, C, L);
  };
  const auto Output = [&](const ShaderSymbol &, unsigned C, unsigned L,
                          uint32_t Value) {
    if (C < 3)
      Channels[L] |= unsigned(asFloat(Value) > 0.5f) << C;
    Colours[L] = "0RGYBMCW"[Channels[L]];
  };
  const std::string Problem =
      runChain(&S, {NumPixels}, Input, Output, Memory, Trace);
  for (unsigned L = 0; L < NumPixels; ++L)
    if (Pixels.IsInside[L])
      Rows[Picture::getY(L)][Picture::getX(L)] = Colours[L];
  return Problem;
}

std::string model::drawTriangles(Shader &S, ArrayRef<Triangle> Triangles,
                                 const ShaderOutput &Out) {
  bindTextures(S);
  S.setUniform("tint", {asBits(1), asBits(0), asBits(1), asBits(1)});
  GlobalMemory Memory(false);
  std::vector<std::string> Rows(Picture::Side, std::string(Picture::Side, '.'));
  for (const Triangle &V : Triangles) {
    const std::string Problem = draw(S, V, Memory, Rows, Out.trace());
    if (!Problem.empty())
      return Problem;
  }
  Out.printCycles(S);
  for (const std::string &Row : Rows)
    Out.OS << Row << "\n";
  return "";
}
