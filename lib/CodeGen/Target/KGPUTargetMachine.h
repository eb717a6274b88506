//===- KGPUTargetMachine.h - Code generation of one module ------*- C++ -*-===//
//
// Two targets exist, "kgpu" and "kgpu_64"; they differ in the width of global
// pointers. The infrastructure's triple does not know either: look them up by
// the architecture's name, and ask the name for the width.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_TARGET_KGPUTARGETMACHINE_H
#define KCLC_CODEGEN_TARGET_KGPUTARGETMACHINE_H

#include "CodeGen/Target/KGPUSubtarget.h"
#include "llvm/Target/TargetLoweringObjectFile.h"
#include "llvm/Target/TargetMachine.h"

namespace llvm {

class KGPUTargetMachine : public LLVMTargetMachine {
public:
  KGPUTargetMachine(const Target &T, const Triple &TT, StringRef CPU,
                    StringRef Features, const TargetOptions &Options,
                    Optional<Reloc::Model> RM, Optional<CodeModel::Model> CM,
                    CodeGenOpt::Level Level, bool JIT);

  const KGPUSubtarget *getSubtargetImpl(const Function &) const override {
    return &Subtarget;
  }
  TargetLoweringObjectFile *getObjFileLowering() const override {
    return ObjectFile.get();
  }

private:
  std::unique_ptr<TargetLoweringObjectFile> ObjectFile;
  KGPUSubtarget Subtarget;
};

} // namespace llvm

/// Makes both targets known to the infrastructure. Idempotent.
void LLVMInitializePavixTargetInfo();
/// Installs the factories of both targets. Idempotent.
void LLVMInitializePavixTargetMC();

#endif // KCLC_CODEGEN_TARGET_KGPUTARGETMACHINE_H
