//===- ChipID.cpp - Identifiers of GPU models -----------------------------===//

#include "Chip/ChipID.h"
#include <cstdio>

std::string KGPUChipID::chipID2ChipIdString(E_KGPU_ASICCHIPID Id, bool is64) {
  const char *Suffix = is64 ? "_64" : "";
  const unsigned Tier = patch(Id) >> 4;
  char Text[16];
  if (isLettered(Id) && Tier)
    std::snprintf(Text, sizeof(Text), "%c%u%02ut%uv%u%s", core(Id) | 0x20,
                  major(Id), minor(Id), Tier, (patch(Id) & 15) + 1, Suffix);
  else if (isLettered(Id))
    std::snprintf(Text, sizeof(Text), "%c%u%02uv%u%s", core(Id) | 0x20,
                  major(Id), minor(Id), patch(Id) + 1, Suffix);
  else
    std::snprintf(Text, sizeof(Text), "%c%u%u%uv%u%s", NumberedFamilyPrefix,
                  core(Id), major(Id), minor(Id), patch(Id) + 1, Suffix);
  return Text;
}
