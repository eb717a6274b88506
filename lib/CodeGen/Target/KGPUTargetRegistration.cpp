//===- KGPUTargetRegistration.cpp - Register both targets with LLVM -------===//
//
// Adds the targets "kgpu" and "kgpu_64", for 32-bit and 64-bit pointers, to
// LLVM's registry, with the functions that create their descriptions of
// instructions, registers and assembly syntax.
//
//===----------------------------------------------------------------------===//

#include "Chip/TargetTriple.h"
#include "CodeGen/Target/KGPUTargetMachine.h"
#include "llvm/MC/MCAsmInfoELF.h"
#include "llvm/MC/MCInstrInfo.h"
#include "llvm/MC/MCRegisterInfo.h"
#include "llvm/MC/MCSubtargetInfo.h"
#include "llvm/MC/TargetRegistry.h"

using namespace llvm;

namespace {

struct PavixMCAsmInfo : MCAsmInfoELF {
  explicit PavixMCAsmInfo(bool Is64Bit) {
    CodePointerSize = Is64Bit ? 8 : 4;
    CommentString = ";";
    PrivateGlobalPrefix = ".L";
    Data64bitsDirective = nullptr;
    UsesELFSectionDirectiveForBSS = true;
    SupportsDebugInformation = true;
  }
};

struct KGPUTargets {
  Target Narrow, Wide;
};

} // namespace

static KGPUTargets &getTargets() {
  static KGPUTargets Targets;
  return Targets;
}

// Triple::ArchType has no value for these targets.
static bool matchesNoArch(Triple::ArchType) { return false; }

void LLVMInitializePavixTargetInfo() {
  TargetRegistry::RegisterTarget(getTargets().Narrow, "kgpu", "Kgpu", "KGPU",
                                 matchesNoArch);
  TargetRegistry::RegisterTarget(getTargets().Wide, "kgpu_64", "KGPU64", "KGPU",
                                 matchesNoArch);
}

void LLVMInitializePavixTargetMC() {
  for (Target *T : {&getTargets().Narrow, &getTargets().Wide}) {
    TargetRegistry::RegisterMCAsmInfo(
        *T,
        [](const MCRegisterInfo &, const Triple &TT,
           const MCTargetOptions &) -> MCAsmInfo * {
          return new PavixMCAsmInfo(is64BitGPUTriple(TT));
        });
    TargetRegistry::RegisterMCInstrInfo(*T, []() {
      auto *Info = new MCInstrInfo;
      initKGPUInstrTables(*Info);
      return Info;
    });
    TargetRegistry::RegisterMCRegInfo(*T, [](const Triple &) {
      auto *Info = new MCRegisterInfo;
      initKGPURegisterTables(*Info);
      return Info;
    });
    TargetRegistry::RegisterMCSubtargetInfo(*T, createKGPUMCSubtargetInfo);
    static RegisterTargetMachine<KGPUTargetMachine> Narrow(getTargets().Narrow),
        Wide(getTargets().Wide);
  }
}
