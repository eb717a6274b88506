//===- ChipID.h - Identifiers of GPU models ---------------------*- C++ -*-===//
//
// An identifier is 0xCCMMmmPP: core, major, minor and patch. The core is a
// small number for the numbered families, or the letter of one of the two
// lettered families. 0 means that no chip was specified.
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

  /// Returns the short name, at most 15 characters. The 64-bit variant has a
  /// suffix, since the name is also the architecture in the target triple.
  static std::string chipID2ChipIdString(E_KGPU_ASICCHIPID Id, bool is64);
};

#endif // KCLC_CHIP_CHIPID_H
