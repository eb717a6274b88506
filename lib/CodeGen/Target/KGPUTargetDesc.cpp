//===- KGPUTargetDesc.cpp - Opcodes, registers and their tables -----------===//

#include "CodeGen/Target/KGPUTargetDesc.h"
#include "Support/Recovery.h"
#include "llvm/MC/MCInstrInfo.h"
#include "llvm/MC/MCRegisterInfo.h"
#include "llvm/MC/MCSubtargetInfo.h"

#define GET_INSTRINFO_MC_DESC
#include "KGPU-instr-info.inc"

#define GET_REGINFO_MC_DESC
#include "KGPU-register-info.inc"

#include "KGPURegisterNames.inc"

#define GET_SUBTARGETINFO_ENUM
#define GET_SUBTARGETINFO_MC_DESC
#include "KGPU-subtarget.inc"

using namespace llvm;

static_assert(std::size(KGPUInsts) == KGPU::NumOpcodes,
              "the enumerators and the descriptors come from different rows");

void llvm::initKGPUInstrTables(MCInstrInfo &Info) {
  InitKGPUMCInstrInfo(&Info);
}

StringRef KGPU::getRegisterName(MCRegister Reg) {
  KCLC_ASSERT(Reg < NUM_TARGET_REGS && "Invalid register number!");
  return &RegisterNames[RegisterNameOffsets[Reg]];
}

void llvm::initKGPURegisterTables(MCRegisterInfo &Info) {
  InitKGPUMCRegisterInfo(&Info, KGPU::HW_WIID);
}

MCSubtargetInfo *llvm::createKGPUMCSubtargetInfo(const Triple &TT,
                                                 StringRef CPU,
                                                 StringRef Features) {
  return createKGPUMCSubtargetInfoImpl(TT, CPU, CPU, Features);
}
