//===- TestImages.cpp - Images of each kind for shaders -------------------===//

#include "TestImages.h"
#include "Arithmetic.h"
#include "llvm/ADT/ArrayRef.h"
#include "llvm/Support/Endian.h"

using namespace model;

namespace {
struct Shape {
  unsigned Kind; ///< In the descriptor of an image.
  unsigned Dimensions, Layers, Samples;
};
} // namespace

// The samples of a texel are layers, and so are the faces of a cube.
static constexpr Shape Shapes[] = {
    {1, 1, 0, 1},  {2, 1, 3, 1},   {3, 1, 0, 1},  {6, 2, 0, 1},
    {7, 2, 3, 1},  {8, 2, 4, 4},   {9, 2, 12, 4}, {11, 3, 0, 1},
    {13, 2, 6, 1}, {14, 2, 12, 1}, {15, 2, 0, 1}, {16, 2, 3, 1}};
static constexpr unsigned Buffer = 3, Cube = 13, CubeArray = 14, MaxKind = 16;

static Image getImage(const Shape &S) {
  Image I;
  I.Dimensions = S.Dimensions;
  I.IsArray = S.Layers;
  I.IsCube = S.Kind == Cube || S.Kind == CubeArray;
  I.IsBuffer = S.Kind == Buffer;
  I.Layers = std::max(S.Layers, 1u);
  I.Samples = S.Samples;
  std::fill_n(I.Size, S.Dimensions, I.IsBuffer ? 16 : 4);
  I.Order = ChannelOrder::R;
  return I;
}

/// Fills \p Image with the index of each texel, and binds it to \p Slot.
static void bind(std::vector<Resource> &Table, unsigned Slot, Image Image,
                 std::vector<uint8_t> &Texels) {
  const unsigned Size = Image.channels() * Image.bytesPerChannel();
  Texels.assign(Image.texels() * Size, 0);
  for (unsigned N = 0; N != Image.texels(); ++N)
    llvm::support::endian::write32le(&Texels[N * Size],
                                     Image.isInteger() ? N : asBits(N));
  Image.Data = Texels.data();
  if (Slot >= Table.size())
    Table.resize(Slot + 1);
  Table[Slot].Kind = Resource::HasImage;
  Table[Slot].TheImage = Image;
}

void model::bindTestImages(ResourceTables &Resources) {
  constexpr unsigned FirstSlot = 16, SecondSlot = 48;
  static std::vector<uint8_t> Texels[4][MaxKind + 1];
  for (const Shape &S : Shapes) {
    Image I = getImage(S);
    I.Type = ChannelType::Float;
    bind(Resources.Textures, FirstSlot + S.Kind, I, Texels[0][S.Kind]);
    if (S.Samples == 1 && !I.IsBuffer)
      I.Levels = 3;
    bind(Resources.Textures, SecondSlot + S.Kind, I, Texels[1][S.Kind]);
    I.Levels = 1;
    I.Type = ChannelType::U32;
    bind(Resources.WritableImages, FirstSlot + S.Kind, I, Texels[2][S.Kind]);
    I.Order = ChannelOrder::RG;
    bind(Resources.WritableImages, SecondSlot + S.Kind, I, Texels[3][S.Kind]);
  }
}
