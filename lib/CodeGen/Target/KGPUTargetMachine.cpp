//===- KGPUTargetMachine.cpp - Target machine and module state ------------===//

#include "CodeGen/Target/KGPUTargetMachine.h"
#include "Analysis/CostModel.h"
#include "Chip/DataLayout.h"
#include "Chip/TargetTriple.h"
#include "CodeGen/Target/KGPUMachineFunctionInfo.h"
#include "Support/Recovery.h"
#include "llvm/CodeGen/TargetLoweringObjectFileImpl.h"
#include "llvm/CodeGen/TargetPassConfig.h"
#include "llvm/MC/TargetRegistry.h"

using namespace llvm;

// The driver passes the architecture ("kgpu...") as processor, too.
static StringRef getProcessor(StringRef CPU) {
  return CPU.startswith("kgpu") ? "" : CPU;
}

static bool has64BitAddresses(const Target &T) {
  return StringRef(T.getName()) == "kgpu_64";
}

static const char *getLayout(const Target &T, const Triple &TT) {
  const bool Is64 = has64BitAddresses(T);
  return getKGPUDataLayout(Is64, isGPUTriple(TT) ? is64BitApplicationTriple(TT)
                                                 : Is64);
}

KGPUTargetMachine::KGPUTargetMachine(const Target &T, const Triple &TT,
                                     StringRef CPU, StringRef Features,
                                     const TargetOptions &Options,
                                     Optional<Reloc::Model> RM,
                                     Optional<CodeModel::Model> CM,
                                     CodeGenOpt::Level Level, bool JIT)
    : LLVMTargetMachine(T, getLayout(T, TT), TT, getProcessor(CPU), Features,
                        Options, RM.getValueOr(Reloc::Static),
                        CM.getValueOr(CodeModel::Small), Level),
      Is64(has64BitAddresses(T)),
      ObjectFile(std::make_unique<TargetLoweringObjectFileELF>()),
      Subtarget(TT, getProcessor(CPU), Features, *this) {
  initAsmInfo();
}

KGPUTargetMachine &KGPUTargetMachine::get(const Pass &P,
                                          KGPUTargetMachine *TM) {
  if (TM)
    return *TM;
  const auto *Config = P.getAnalysisIfAvailable<TargetPassConfig>();
  KCLC_ASSERT(Config && "this pass needs a target machine");
  return Config->getTM<KGPUTargetMachine>();
}

void KGPUTargetMachine::startModule(const KGPU::CompileOptions &Options) {
  static_cast<KGPUModuleState &>(*this) = KGPUModuleState();
  CompileOpts = Options;
  getRegisterInfo()->clearReturnElements();
}

yaml::MachineFunctionInfo *
KGPUTargetMachine::createDefaultFuncInfoYAML() const {
  return new yaml::KGPUMachineFunctionInfo;
}

yaml::MachineFunctionInfo *
KGPUTargetMachine::convertFuncInfoToYAML(const MachineFunction &MF) const {
  return new yaml::KGPUMachineFunctionInfo(MF);
}

bool KGPUTargetMachine::parseMachineFunctionInfo(
    const yaml::MachineFunctionInfo &Info, PerFunctionMIParsingState &PFS,
    SMDiagnostic &Error, SMRange &SourceRange) const {
  return static_cast<const yaml::KGPUMachineFunctionInfo &>(Info).apply(
      PFS, Error, SourceRange);
}

TargetTransformInfo
KGPUTargetMachine::getTargetTransformInfo(const Function &F) {
  return KGPU::getTargetTransformInfo(F);
}
