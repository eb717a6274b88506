//===- EncoderInfo.h - What passes tell the encoder about blocks ----------===//

#ifndef KCLC_CODEGEN_STATE_ENCODERINFO_H
#define KCLC_CODEGEN_STATE_ENCODERINFO_H

#include "llvm/ADT/StringMap.h"
#include "llvm/CodeGen/MachineFunction.h"

namespace llvm {
namespace KGPU {

struct KGPUEncoderInfo {
  /// Pixel shaders that only copy a colour may bypass the shader processor.
  /// Allowed until somebody finds a reason against it.
  bool PixelBypass = true;
  /// Texture samples that selection has made; packed ones count twice.
  unsigned NumTextureSamples = 0;

  /// The block that execution of \p MF starts with, wherever block placement
  /// has moved it. By name, because stubs and their bodies trade functions.
  void setEntryPoint(const MachineFunction &MF, MachineBasicBlock *Entry) {
    EntryPoints[MF.getName()] = Entry;
  }
  /// Null when nobody has recorded one: the first block is the entry.
  MachineBasicBlock *getEntryPoint(const MachineFunction &MF) const {
    return EntryPoints.lookup(MF.getName());
  }

private:
  StringMap<MachineBasicBlock *> EntryPoints;
};

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_STATE_ENCODERINFO_H
