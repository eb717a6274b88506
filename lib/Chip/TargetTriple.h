//===- TargetTriple.h - Target triples of chips -----------------*- C++ -*-===//
//
// llvm::Triple doesn't know these triples: architecture and environment are
// unknown, and isArch64Bit() returns false. Use the functions below instead.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CHIP_TARGETTRIPLE_H
#define KCLC_CHIP_TARGETTRIPLE_H

#include "Chip/ChipID.h"
#include "llvm/ADT/Triple.h"

/// The target attribute of a request: the pointer widths of the device and of
/// the application.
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

/// Returns the chip's name, followed by an environment if the pointers of
/// application and device differ: "k610v1", "k610v1_64-unknown-unknown-app32".
std::string GetNormalizedTripleStr(E_KGPU_ASICCHIPID Target,
                                   uint32_t TargetAttributes);

/// Returns the chip's name for users: core, major, minor and patch, as in
/// "k720.0".
std::string GetTargetStringImpl(E_KGPU_ASICCHIPID Target);

/// Whether \p Triple is one of the generations that this compiler supports.
bool isGPUTriple(const llvm::Triple &Triple);
/// Whether \p Triple is a GPU with 64-bit device pointers.
bool is64BitGPUTriple(const llvm::Triple &Triple);
/// Whether the application has 64-bit pointers. \p Triple must be a GPU triple.
bool is64BitApplicationTriple(const llvm::Triple &Triple);

#endif // KCLC_CHIP_TARGETTRIPLE_H
