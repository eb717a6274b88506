//===- EncodeContext.h - The module on its way to a program object --------===//
//
// What the steps of the module encoder work on. Each step writes its sections
// into the object; later ones read what earlier ones have found out.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_ENCODE_ENCODECONTEXT_H
#define KCLC_CODEGEN_ENCODE_ENCODECONTEXT_H

#include "CodeGen/Encode/MachineCode.h"
#include "CodeGen/Encode/ProgramFacts.h"
#include "CodeGen/Target/KGPUTargetMachine.h"
#include "CodeGen/Target/Registers/StartValues.h"
#include "Formats/ProgramObject.h"

namespace llvm {
class MachineModuleInfo;

/// What a function needs, without the functions that it calls.
struct KGPUFunctionNeeds {
  KGPURegisterFootprint Registers;
  KGPU::KGPUInstrCounts Counts;
  unsigned NumWords = 0;
};

struct KGPUEncodeContext {
  KGPUEncodeContext(KGPUTargetMachine &TM, Module &M,
                    const MachineModuleInfo &MMI)
      : TM(TM), M(M), MMI(MMI), Program(M), Facts(hasSplitPools()) {}

  KGPUTargetMachine &TM;
  Module &M;
  const MachineModuleInfo &MMI;
  const ProgramKind Program;
  KGPUProgramObject Object;
  KGPUMachineCode Code;
  KGPUProgramFacts Facts;
  DenseMap<const Function *, KGPUFunctionNeeds> FunctionNeeds;

  /// General registers 0 to 31 and 32 to 47 are separate pools.
  bool hasSplitPools() const {
    return TM.CompileOpts.ConvertToVGPRFlag && !TM.KeepsOutOfVectorPool;
  }
  bool hasSinglePool() const {
    return TM.getRegFileMode() == KGPU::RegFile_SinglePool;
  }
  /// Components of the constant file up to the last one that the program reads.
  uint32_t getNumConstants() const { return TM.Constants.getUsedEnd(); }
  /// The number, in instruction words, of the register where the global \p Name
  /// lives; all ones without one.
  uint32_t get_CL_globals(StringRef Name) const;
  uint32_t get_CL_globals(KGPU::StartValue Value) const;

  /// When all functions are encoded: resolves what refers to other places and
  /// stores the code and the facts that depend on all of it.
  void finishCode();

private:
  void weighBranches();
};

} // namespace llvm

#endif // KCLC_CODEGEN_ENCODE_ENCODECONTEXT_H
