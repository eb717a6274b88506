//===- TargetTriple.h - A chip and its pointer widths as a target triple --===//
//
// The stock triple keeps our text but parses none of it: its architecture and
// environment are "unknown" and isArch64Bit() is false. Ask here instead.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CHIP_TARGETTRIPLE_H
#define KCLC_CHIP_TARGETTRIPLE_H

#include "Chip/ChipID.h"
#include "llvm/ADT/Triple.h"

/// The target attribute of a request: the pointer widths of the device and of
/// the application that uses it.
enum class KGPUPointerWidths : uint32_t {
  Device32App32 = 0,
  Device64App64 = 1,
  Device32App64 = 2,
  Device64App32 = 3,
};

constexpr bool is64BitDevice(uint32_t TargetAttributes) {
  return TargetAttributes == uint32_t(KGPUPointerWidths::Device64App64) ||
         TargetAttributes == uint32_t(KGPUPointerWidths::Device64App32);
}
constexpr bool is64BitApplication(uint32_t TargetAttributes) {
  return TargetAttributes == uint32_t(KGPUPointerWidths::Device64App64) ||
         TargetAttributes == uint32_t(KGPUPointerWidths::Device32App64);
}

/// Chip string, and an environment where the application's pointers differ
/// from the device's: "k610v1", "k610v1_64-unknown-unknown-app32".
std::string GetNormalizedTripleStr(E_KGPU_ASICCHIPID Target,
                                   uint32_t TargetAttributes);

/// The chip's name for people: core, major and minor number and the patch, as
/// in "k720.0".
std::string GetTargetStringImpl(E_KGPU_ASICCHIPID Target);

/// True for the generations that this compiler targets.
bool isGPUTriple(const llvm::Triple &Triple);
/// True for a GPU triple with 64-bit device pointers.
bool is64BitGPUTriple(const llvm::Triple &Triple);
/// Of a GPU triple: true when the application has 64-bit pointers.
bool is64BitApplicationTriple(const llvm::Triple &Triple);

#endif // KCLC_CHIP_TARGETTRIPLE_H
