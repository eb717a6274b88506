//===- TestImages.h - Images of each kind for shaders -----------*- C++ -*-===//
//
// Shaders can use an image of each kind, for example a two-dimensional array.
// Slot 16 + K has the kind K of their descriptors. The same slot of the
// textures has floats, that of the writable images 32-bit integers. Each texel
// contains its index: a row has 4 texels, a slice 4 rows, and a list 16
// elements. Arrays have 3 layers, or 2 cubes, and multisampled images 4
// samples.
//
// In slot 48 + K, textures have 3 levels, and writable images 64-bit integers.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_MODEL_TESTIMAGES_H
#define KCLC_MODEL_TESTIMAGES_H

#include "Images.h"

namespace model {

void bindTestImages(ResourceTables &Resources);

} // namespace model

#endif // KCLC_MODEL_TESTIMAGES_H
