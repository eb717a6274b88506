//===- EncodeContext.h - Shared state of the module encoder -----*- C++ -*-===//
//
// Each step of the module encoder writes its sections into the object, and uses
// the results of earlier steps.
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

/// The resources that a function needs, not including its callees.
struct KGPUFunctionNeeds {
  KGPURegisterFootprint Registers;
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

  /// Whether general registers 0 to 31 and 32 to 47 are separate pools.
  bool hasSplitPools() const { return TM.UsesVectorPool; }
  bool hasSinglePool() const {
    return TM.getRegFileMode() == KGPU::RegFile_SinglePool;
  }
  /// The number of components in the constant file, up to the last one that the
  /// program uses.
  uint32_t getNumConstants() const { return TM.Constants.getUsedEnd(); }
  /// Returns the encoding of the register that contains the global \p Name, or
  /// NoRegister.
  uint32_t get_CL_globals(StringRef Name) const;
  uint32_t get_CL_globals(KGPU::StartValue Value) const;

  /// Has to be called after the last function has been encoded. Resolves
  /// references, and stores the code and the facts that depend on all of it.
  void finishCode();

private:
  void computeBranchCosts();
};

} // namespace llvm

#endif // KCLC_CODEGEN_ENCODE_ENCODECONTEXT_H
