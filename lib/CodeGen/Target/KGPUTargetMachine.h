//===- KGPUTargetMachine.h - Code generation of one module ------*- C++ -*-===//
//
// Serves one module after the other. Besides the target's descriptions it
// holds the compile options and the state that the machine passes share
// (KGPUModuleState), which every pass reaches by
//
//   auto &TM = KGPUTargetMachine::get(MF);
//
// Two targets exist, "kgpu" and "kgpu_64"; they differ in the width of global
// addresses. None of LLVM's triples leads to them: look them up by name, and
// ask is64Bit() for the width.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_TARGET_KGPUTARGETMACHINE_H
#define KCLC_CODEGEN_TARGET_KGPUTARGETMACHINE_H

#include "CodeGen/State/ModuleState.h"
#include "CodeGen/Target/KGPUSubtarget.h"
#include "llvm/Target/TargetLoweringObjectFile.h"
#include "llvm/Target/TargetMachine.h"

namespace llvm {

class KGPUTargetMachine : public LLVMTargetMachine,
                          public KGPU::KGPUModuleState {
public:
  KGPUTargetMachine(const Target &T, const Triple &TT, StringRef CPU,
                    StringRef Features, const TargetOptions &Options,
                    Optional<Reloc::Model> RM, Optional<CodeModel::Model> CM,
                    CodeGenOpt::Level Level, bool JIT);

  /// What \p P over IR compiles for: \p Given, or without it the target machine
  /// of the pipeline that the pass stands in.
  static KGPUTargetMachine &get(const Pass &P, KGPUTargetMachine *Given);
  /// The state changes while the functions are compiled, which LLVM's constant
  /// access does not foresee.
  static KGPUTargetMachine &get(const MachineFunction &MF) {
    return const_cast<KGPUTargetMachine &>(
        static_cast<const KGPUTargetMachine &>(MF.getTarget()));
  }

  /// Forgets all about the last module.
  void startModule(const KGPU::CompileOptions &Options);

  /// Whether instructions take global addresses of 64 bits. Pointers have fewer
  /// when the application's do.
  bool is64Bit() const { return Is64; }

  /// Notes that the program uses the constant file up to \p Reg.
  void set_last_const_register(MCRegister Reg) {
    unsigned Index = KGPU::getConstIndex(Reg);
    bool IsHalf =
        KGPURegisterInfo::getPhysRegClass(Reg) == &KGPU::HalfCCRegClass;
    Constants.use(IsHalf ? Index / 2 : Index);
  }

  const KGPUSubtarget *getSubtargetImpl(const Function &) const override {
    return &Subtarget;
  }
  TargetTransformInfo getTargetTransformInfo(const Function &F) override;
  TargetLoweringObjectFile *getObjFileLowering() const override {
    return ObjectFile.get();
  }
  const KGPUInstrInfo *getInstrInfo() const { return Subtarget.getInstrInfo(); }
  const KGPURegisterInfo *getRegisterInfo() const {
    return Subtarget.getRegisterInfo();
  }
  const KGPUFrameLowering *getFrameLowering() const {
    return Subtarget.getFrameLowering();
  }
  const KGPUTargetLowering *getTargetLowering() const {
    return Subtarget.getTargetLowering();
  }

  yaml::MachineFunctionInfo *createDefaultFuncInfoYAML() const override;
  yaml::MachineFunctionInfo *
  convertFuncInfoToYAML(const MachineFunction &MF) const override;
  bool parseMachineFunctionInfo(const yaml::MachineFunctionInfo &Info,
                                PerFunctionMIParsingState &PFS,
                                SMDiagnostic &Error,
                                SMRange &SourceRange) const override;

private:
  const bool Is64;
  std::unique_ptr<TargetLoweringObjectFile> ObjectFile;
  KGPUSubtarget Subtarget;
};

namespace KGPU {
inline CompileOptions &getCompileOptions(KGPUTargetMachine &TM) {
  return TM.CompileOpts;
}
inline const CompileOptions &getCompileOptions(const KGPUTargetMachine &TM) {
  return TM.CompileOpts;
}
} // namespace KGPU

} // namespace llvm

/// Makes both targets known to LLVM. Idempotent.
void LLVMInitializePavixTargetInfo();
/// Installs the factories of both targets. Idempotent.
void LLVMInitializePavixTargetMC();

#endif // KCLC_CODEGEN_TARGET_KGPUTARGETMACHINE_H
