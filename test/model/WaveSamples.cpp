//===- WaveSamples.cpp - Samples, fetches and gathers of textures ---------===//
//
// Source 0 has the coordinates, in this order: x and y, or x, y and z of a
// volume or of a direction in a cube; the layer; the reference value of a
// comparison; the number of the sample in a texel. The gradients follow from
// register 4 on. On some chips, source 1 has the last coordinates.
//
//===----------------------------------------------------------------------===//

#include "Arithmetic.h"
#include "Wave.h"
#include <cmath>

using namespace model;

static constexpr unsigned FirstGradient = 4;

struct model::SampleSources {
  /// The gradients have three elements.
  Lanes At[6] = {}, Gradients[2][3] = {}, Offsets[3] = {}, Level{};
};

//===----------------------------------------------------------------------===//
// Sources
//===----------------------------------------------------------------------===//

static bool isFetch(const Instruction &I) {
  return I.Code >= Op::ISam && I.Code <= Op::ISamM;
}

static bool hasPixelGradients(const Instruction &I) {
  return I.Code >= Op::SamGP0 && I.Code <= Op::SamGP3;
}

static bool hasGradients(const Instruction &I) {
  return I.Code == Op::SamGQ || hasPixelGradients(I);
}

/// The elements of positions and gradients. Those of one-dimensional textures
/// have a second one, which is unused.
static unsigned getWidth(const Instruction &I) { return I.IsCubeOr3D ? 3 : 2; }

/// Converts 16-bit operands as the texture unit does.
static void widen(llvm::MutableArrayRef<Lanes> Operands, bool AreIntegers) {
  for (Lanes &Values : Operands)
    for (uint32_t &Bits : Values.V)
      Bits = AreIntegers ? uint32_t(int16_t(Bits)) : asBits(halfToFloat(Bits));
}

static void fill(Lanes &To, uint32_t Value) {
  std::fill(std::begin(To.V), std::end(To.V), Value);
}

SampleSources Wave::readSources(const Instruction &I, const Image &From) {
  SampleSources S;
  // Older encodings have a second coordinate for buffers, which is ignored.
  const unsigned Count =
      From.IsBuffer ? From.Dimensions : I.Coordinates - I.CoordinatesInSource1;
  readVector(I.Source[0], Count, Unit::Texture, S.At);
  if (hasGradients(I)) {
    Operand First = I.Source[0];
    First.Number += FirstGradient;
    for (Lanes *Gradient : S.Gradients) {
      readVector(First, getWidth(I), Unit::Texture, Gradient);
      First.Number += getWidth(I);
    }
  }
  Lanes Second[5] = {};
  if (I.SizeOfSource1)
    readVector(I.Source[1], I.SizeOfSource1, Unit::Texture, Second);
  std::copy_n(Second + std::max<int>(I.LastCoordinatesAt, 0),
              I.CoordinatesInSource1, S.At + Count);
  if (I.OffsetsAt >= 0)
    std::copy_n(Second + I.OffsetsAt, getWidth(I), S.Offsets);
  if (I.LevelAt >= 0)
    S.Level = Second[I.LevelAt];
  if (!I.Full) {
    widen(S.At, isFetch(I));
    widen(S.Gradients[0], /*AreIntegers=*/false);
    widen(S.Gradients[1], /*AreIntegers=*/false);
    widen(S.Offsets, /*AreIntegers=*/true);
    widen(S.Level, isFetch(I));
  }
  if (I.LevelAt < 0)
    fill(S.Level, isFetch(I) ? I.Level : asBits(I.Level));
  for (unsigned D = 0; I.OffsetsAt < 0 && D < 2; ++D)
    fill(S.Offsets[D], I.Offsets[D]);
  return S;
}

//===----------------------------------------------------------------------===//
// Level of detail
//===----------------------------------------------------------------------===//

/// Returns the level of detail if the coordinates \p At change by \p X and \p Y
/// from a pixel to the next one.
static float getLevel(const Image &From, bool IsDirection, const float *At,
                      const float *X, const float *Y) {
  float Lengths[2] = {};
  for (unsigned N : {0, 1}) {
    const float *Step = N ? Y : X;
    float OnFace[2];
    if (IsDirection) {
      CubeFace(At).projectStep(At, Step, OnFace);
      Step = OnFace;
    }
    for (unsigned D = 0; D < From.Dimensions; ++D)
      Lengths[N] += std::pow(Step[D] * From.Size[D], 2);
  }
  return 0.5f * std::log2(std::max(Lengths[0], Lengths[1]));
}

/// Computes the level of detail from the coordinates in the quad of \p Lane.
float Wave::levelOfQuad(const Image &From, bool IsDirection, const Lanes *At,
                        unsigned Lane) {
  const unsigned First = Lane & ~3u;
  if ((Active >> First & 15) != 15)
    fail("computes a derivative in an incomplete quad", Active);
  float Start[3] = {}, Steps[2][3] = {};
  for (unsigned D = 0; D < (IsDirection ? 3 : From.Dimensions); ++D) {
    Start[D] = asFloat(At[D].V[First]);
    for (unsigned N : {0, 1})
      Steps[N][D] = asFloat(At[D].V[First + 1 + N]) - Start[D];
  }
  return getLevel(From, IsDirection, Start, Steps[0], Steps[1]);
}

/// Returns the level of detail from which \p I samples.
float Wave::levelOfSample(const Instruction &I, const Image &From,
                          const SampleSources &S, unsigned Lane) {
  const bool IsDirection = From.IsCube && I.IsCubeOr3D;
  if (hasGradients(I)) {
    float At[3], Steps[2][3];
    for (unsigned D = 0; D < 3; ++D) {
      At[D] = asFloat(S.At[D].V[Lane]);
      for (unsigned N : {0, 1})
        Steps[N][D] = asFloat(S.Gradients[N][D].V[Lane]);
    }
    return getLevel(From, IsDirection, At, Steps[0], Steps[1]);
  }
  const float Level = asFloat(S.Level.V[Lane]);
  const bool IsRelative = I.Code == Op::Sam || I.Code == Op::SamB;
  return I.Code == Op::GetLod || (IsRelative && From.Levels > 1)
             ? Level + levelOfQuad(From, IsDirection, S.At, Lane)
             : Level;
}

//===----------------------------------------------------------------------===//
// Texels
//===----------------------------------------------------------------------===//

/// Reads the texel at integer coordinates.
static Color fetch(const Instruction &I, const Image &From, const Sampler &How,
                   const SampleSources &S, unsigned Lane) {
  int32_t Texel[4] = {};
  for (unsigned D = 0; D < From.Dimensions; ++D)
    Texel[D] = S.At[D].V[Lane] + S.Offsets[D].V[Lane];
  if (From.IsBuffer)
    return From.fetchElements(Texel, I.FetchesConsecutive ? 4 : 1);
  int32_t &Layer = Texel[From.Dimensions];
  if (I.IsArray)
    Layer = S.At[getWidth(I)].V[Lane];
  if (I.Code == Op::ISamM)
    Layer = Layer * From.Samples + S.At[I.Coordinates - 1].V[Lane];
  return From.fetch(How, Texel, S.Level.V[Lane]);
}

/// Computes the coordinates of a sample, of which the last one is the layer.
static void getPlace(const Instruction &I, const Image &From, const Sampler &S,
                     const SampleSources &Sources, unsigned Lane,
                     float *Place) {
  float At[4];
  for (unsigned N = 0; N < 4; ++N)
    At[N] = asFloat(Sources.At[N].V[Lane]);
  const float Layer = I.IsArray ? At[getWidth(I)] : 0;
  if (From.IsCube && I.IsCubeOr3D) {
    const CubeFace Face(At);
    Face.project(At, Place);
    Place[2] = 6 * std::nearbyint(Layer) + Face.Number;
    return;
  }
  for (unsigned D = 0; D < From.Dimensions; ++D)
    Place[D] = At[D] + int32_t(Sources.Offsets[D].V[Lane]) /
                           (S.isNormalized() ? float(From.Size[D]) : 1.0f);
  Place[From.Dimensions] = Layer;
}

Color Wave::sample(const Instruction &I, const Image &From, Sampler How,
                   const SampleSources &S, unsigned Lane) {
  if (isFetch(I))
    return fetch(I, From, How, S, Lane);
  const float Level = levelOfSample(I, From, S, Lane);
  if (I.Code == Op::GetLod) {
    constexpr int PartsOfLevel = 256;
    const uint32_t Parts = int32_t(Level * PartsOfLevel);
    return {{Parts, Parts, Parts, Parts}};
  }
  if (I.IsComparison)
    How.Reference = asFloat(S.At[I.Coordinates - 1].V[Lane]);
  float Place[4];
  getPlace(I, From, How, S, Lane, Place);
  return I.Code >= Op::Gather4R && I.Code <= Op::Gather4A
             ? From.gather(How, Place,
                           unsigned(I.Code) - unsigned(Op::Gather4R),
                           I.GathersRow)
             : From.sample(How, Place, Level);
}

void Wave::sample(const Instruction &I, const Image &From,
                  const ResourceIDs &IDs) {
  const Resource *R =
      findResource(getTable(I, IDs.SamplerBase,
                            P.Resources.IsBindless ? P.Resources.Textures
                                                   : P.Resources.Samplers),
                   IDs.Sampler, Resource::HasSampler);
  if (!R)
    return;
  if (I.Code == Op::SamPair)
    return samplePair(I, From, R->TheSampler);
  const LaneMask All = Active;
  if (hasPixelGradients(I)) {
    // Only for one pixel of each quad.
    constexpr LaneMask FirstPixels = 0x1111111111111111;
    Active &= FirstPixels << (unsigned(I.Code) - unsigned(Op::SamGP0));
  }
  const SampleSources Sources = readSources(I, From);
  Lanes Result[4] = {};
  for (unsigned L = 0; L < MaxLanes; ++L) {
    if (!(Active >> L & 1))
      continue;
    const Color C = sample(I, From, R->TheSampler, Sources, L);
    for (unsigned N = 0; N < 4; ++N)
      Result[N].V[L] = I.To == DataType::F16
                           ? floatToHalf(asFloat(C.V[N]), NearestEven)
                           : C.V[N];
  }
  writeTexture(I, Result);
  Active = All;
}

/// Computes the weighted sum of samples at two coordinates.
void Wave::samplePair(const Instruction &I, const Image &From,
                      const Sampler &S) {
  Lanes At[4] = {}, Numbers[3] = {}, Result[4] = {};
  readVector(I.Source[0], 4, Unit::Texture, At);
  readVector(I.Source[1], I.SizeOfSource1, Unit::Texture, Numbers);
  for (unsigned L = 0; L < MaxLanes; ++L) {
    if (!(Active >> L & 1))
      continue;
    float Sum[4] = {};
    for (unsigned N : {0, 1}) {
      const float Place[2] = {asFloat(At[2 * N].V[L]),
                              asFloat(At[2 * N + 1].V[L])};
      const float Level =
          I.LevelAt >= 0 ? asFloat(Numbers[I.LevelAt].V[L])
          : From.Levels > 1
              ? levelOfQuad(From, /*IsDirection=*/false, At + 2 * N, L)
              : 0;
      const Color C = From.sample(S, Place, Level);
      for (unsigned Component = 0; Component < 4; ++Component)
        Sum[Component] += asFloat(Numbers[N].V[L]) * asFloat(C.V[Component]);
    }
    for (unsigned N = 0; N < 4; ++N)
      Result[N].V[L] = floatToHalf(Sum[N], NearestEven);
  }
  writeTexture(I, Result);
}
