//===- TargetFeatures.cpp - Features of each chip -------------------------===//

#include "Chip/TargetFeatures.h"
#include "llvm/ADT/STLExtras.h"
#include <array>

namespace {
#include "ChipTables.inc"

constexpr size_t NumChips = std::size(Chips);

constexpr KGPUTargetFeatures makeDefaults(E_KGPU_ASICCHIPID Chip) {
  KGPUTargetFeatures Record{Chip, {}, {}, {}};
  for (int32_t &Value : Record.Values)
    Value = -1;
  return Record;
}
constexpr KGPUTargetFeatures NoChip = makeDefaults(0);
constexpr KGPUTargetFeatures UnknownChip = makeDefaults(KGPUChipID::Unknown);

// Chips of the same class differ only in their identifier.
struct Records {
  std::array<KGPUTargetFeatures, NumChips> Features;
  std::array<E_KGPU_ASICCHIPID, NumChips> Identifiers;
};
constexpr Records makeRecords() {
  Records All{};
  for (size_t I = 0; I < NumChips; ++I) {
    All.Features[I] = Classes[Chips[I].Class];
    All.Features[I].Chip = All.Identifiers[I] = Chips[I].Chip;
  }
  return All;
}
constexpr Records Known = makeRecords();

/// Null until a request selects a chip. Thread-local variables can't be
/// initialised with addresses: see Interface/Library/Relocation.cpp.
thread_local const KGPUTargetFeatures *Current = nullptr;

const KGPUTargetFeatures &findRecord(E_KGPU_ASICCHIPID Chip) {
  if (Chip == 0)
    return NoChip;
  auto Next = llvm::upper_bound(Known.Identifiers, Chip);
  if (Next != Known.Identifiers.begin() && Next[-1] == Chip)
    return Known.Features[Next - Known.Identifiers.begin() - 1];
  if (KGPUChipID::core(Chip) != KGPUChipID::Mk6FamilyLetter)
    return UnknownChip;
  auto End = llvm::upper_bound(Known.Identifiers, Chip | 0xFF);
  if (End == Known.Identifiers.begin() || (End[-1] ^ Chip) > 0xFF)
    return UnknownChip;
  return Known.Features[End - Known.Identifiers.begin() - 1];
}
} // namespace

bool initializeTargetFeaturesOnce(E_KGPU_ASICCHIPID Chip) {
  if (!Current || Current->Chip != Chip || Chip == KGPUChipID::Unknown)
    Current = &findRecord(Chip);
  return Current->Chip != KGPUChipID::Unknown;
}

const KGPUTargetFeatures &getTargetFeatures() {
  return Current ? *Current : UnknownChip;
}

llvm::ArrayRef<E_KGPU_ASICCHIPID> getKnownChips() { return Known.Identifiers; }
