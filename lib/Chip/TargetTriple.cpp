//===- TargetTriple.cpp - Target triples of chips -------------------------===//

#include "Chip/TargetTriple.h"
#include "llvm/ADT/StringExtras.h"

using namespace llvm;

std::string GetNormalizedTripleStr(E_KGPU_ASICCHIPID Target,
                                   uint32_t TargetAttributes) {
  const bool Device64 = is64BitDevice(TargetAttributes);
  const bool App64 = is64BitApplication(TargetAttributes);
  std::string Text = KGPUChipID::chipID2ChipIdString(Target, Device64);
  if (Device64 != App64)
    Text += App64 ? "-unknown-unknown-app64" : "-unknown-unknown-app32";
  return Text;
}

std::string GetTargetStringImpl(E_KGPU_ASICCHIPID Target) {
  const unsigned Core = KGPUChipID::core(Target);
  const unsigned Minor = KGPUChipID::minor(Target);
  const bool IsLettered = KGPUChipID::isLettered(Target);
  std::string Name;
  if (IsLettered)
    Name = toLower(Core);
  else if (Core < 10)
    Name = KGPUChipID::NumberedFamilyPrefix + utostr(Core);
  Name += utostr(KGPUChipID::major(Target));
  if (IsLettered && Minor < 10)
    Name += '0';
  return Name + utostr(Minor) + '.' + utostr(KGPUChipID::patch(Target));
}

/// Graphics drivers use the family as the architecture, and specify the chip
/// with an option.
static bool isFamily(StringRef Arch) {
  return Arch == "kgpu" || Arch == "kgpu_64";
}

bool isGPUTriple(const Triple &Triple) {
  const StringRef Arch = Triple.getArchName();
  if (isFamily(Arch))
    return true;
  if (Arch.size() < 3 || !isDigit(Arch[1]))
    return false;
  // Numbered families below 6 are older generations.
  if (Arch[0] == KGPUChipID::NumberedFamilyPrefix)
    return Arch[1] >= '6';
  return Arch[0] == toLower(KGPUChipID::Mk5FamilyLetter) ||
         Arch[0] == toLower(KGPUChipID::Mk6FamilyLetter);
}

bool is64BitGPUTriple(const Triple &Triple) {
  return isGPUTriple(Triple) && Triple.getArchName().contains("_64");
}

bool is64BitApplicationTriple(const Triple &Triple) {
  const StringRef Environment = Triple.getEnvironmentName();
  return Environment.empty() ? is64BitGPUTriple(Triple)
                             : Environment == "app64";
}
