//===- KGPUTargetMachine.h - Target machine and module state ----*- C++ -*-===//
//
// Besides the target's descriptions, the target machine contains the compile
// options and the state that the passes of one module share (KGPUModuleState).
// Machine passes access it by
//
//   auto &TM = KGPUTargetMachine::get(MF);
//
// startModule() resets the state, so that one target machine can compile
// several modules in turn.
//
// There are two targets, "kgpu" and "kgpu_64", which differ in the width of
// global addresses: see is64Bit(). Look them up by name, since LLVM finds no
// target for their triples.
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

  /// For IR passes: returns \p TM, or if it is null the target machine of the
  /// pipeline that runs \p P.
  static KGPUTargetMachine &get(const Pass &P, KGPUTargetMachine *TM);
  /// Unlike MF.getTarget() the result isn't const, since machine passes update
  /// the module's state.
  static KGPUTargetMachine &get(const MachineFunction &MF) {
    return const_cast<KGPUTargetMachine &>(
        static_cast<const KGPUTargetMachine &>(MF.getTarget()));
  }

  /// Resets the state of the previous module.
  void startModule(const KGPU::CompileOptions &Options);

  /// Whether global addresses in instructions have 64 bits. Pointers in memory
  /// still have 32 if those of the application do.
  bool is64Bit() const { return Is64; }

  /// Records that the program uses constant register \p Reg.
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

/// Registers both targets with LLVM. Idempotent.
void LLVMInitializePavixTargetInfo();
/// Registers the factories of their target machine and MC classes. Idempotent.
void LLVMInitializePavixTargetMC();

#endif // KCLC_CODEGEN_TARGET_KGPUTARGETMACHINE_H
