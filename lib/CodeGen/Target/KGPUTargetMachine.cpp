//===- KGPUTargetMachine.cpp - Code generation of one module
//---------------===//

#include "CodeGen/Target/KGPUTargetMachine.h"
#include "llvm/CodeGen/TargetLoweringObjectFileImpl.h"

using namespace llvm;

static StringRef getDataLayout(const Triple &TT) {
  return TT.getArchName() == "kgpu_64"
             ? "e-p:32:32-p1:64:64-p2:64:64-p3:32:32-p4:64:64-n16:32"
             : "e-p:32:32-n16:32";
}

KGPUTargetMachine::KGPUTargetMachine(const Target &T, const Triple &TT,
                                     StringRef CPU, StringRef Features,
                                     const TargetOptions &Options,
                                     Optional<Reloc::Model> RM,
                                     Optional<CodeModel::Model> CM,
                                     CodeGenOpt::Level Level, bool JIT)
    : LLVMTargetMachine(T, getDataLayout(TT), TT, CPU, Features, Options,
                        RM.getValueOr(Reloc::Static),
                        CM.getValueOr(CodeModel::Small), Level),
      ObjectFile(std::make_unique<TargetLoweringObjectFileELF>()),
      Subtarget(TT, CPU, Features, *this) {
  initAsmInfo();
}
