//===- ChipID.h - The number that names a GPU model -----------------------===//
//
// 0xCCMMmmPP: core, major, minor, patch. The core byte is a small number for
// the numbered families and a capital letter for the two lettered ones.
// 0 means that no chip was given.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CHIP_CHIPID_H
#define KCLC_CHIP_CHIPID_H

#include <cstdint>
#include <string>

using E_KGPU_ASICCHIPID = uint32_t;

class KGPUChipID {
public:
  static constexpr char Mk5FamilyLetter = 'C';
  static constexpr char Mk6FamilyLetter = 'D';
  static constexpr char NumberedFamilyPrefix = 'k';
  static constexpr E_KGPU_ASICCHIPID Unknown = 0xFFFFFFFF;

  static constexpr unsigned core(E_KGPU_ASICCHIPID Id) { return Id >> 24; }
  static constexpr unsigned major(E_KGPU_ASICCHIPID Id) {
    return Id >> 16 & 0xFF;
  }
  static constexpr unsigned minor(E_KGPU_ASICCHIPID Id) {
    return Id >> 8 & 0xFF;
  }
  static constexpr unsigned patch(E_KGPU_ASICCHIPID Id) { return Id & 0xFF; }
  static constexpr bool isLettered(E_KGPU_ASICCHIPID Id) {
    return core(Id) == Mk5FamilyLetter || core(Id) == Mk6FamilyLetter;
  }

  /// The model's short name, at most 15 characters. It is also the first part
  /// of the target triple, which is why the 64-bit form is marked in it.
  static std::string chipID2ChipIdString(E_KGPU_ASICCHIPID Id, bool is64);
};

#endif // KCLC_CHIP_CHIPID_H
