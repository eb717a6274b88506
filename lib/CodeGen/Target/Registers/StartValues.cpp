//===- StartValues.cpp - Registers with initial values --------------------===//

#include "CodeGen/Target/Registers/StartValues.h"
#include "CodeGen/Target/Registers/KGPURegisterInfo.h"
#include "IR/Metadata/SymbolAllocInfo.h"

using namespace llvm;
using namespace llvm::KGPU;

// Answers queries from one constant table, whose rows come from the same .inc file as the
// enumerators of StartValue. Both have to be in the same order, since getInfo() uses the
// enumerator as an unchecked index.
static constexpr StartValueInfo Values[] = {
#define KCLC_START_REGISTERS
#include "StartValues.inc"
#undef KCLC_START_REGISTERS
};

ArrayRef<StartValueInfo> KGPU::getStartValues() { return Values; }

const StartValueInfo &KGPU::getInfo(StartValue Value) {
  return Values[unsigned(Value)];
}

const StartValueInfo *KGPU::findKernelStartValue(StringRef Name) {
  if (!Name.startswith("_CL_"))
    return nullptr;
  const auto *Found = find_if(Values, [Name](const StartValueInfo &V) {
    // Skips values without a register in kernels, even if the name matches.
    return V.in(StartedProgram::Kernel) && Name == V.Global;
  });
  return Found == std::end(Values) ? nullptr : Found;
}

MCRegister StartRegister::getFirst() const {
  // The class is dereferenced without a null check, so Category must be one that has registers.
  const TargetRegisterClass *RC =
      KGPURegisterInfo::getRegisterClassForGlobal(Category, MVT::i32);
  return KGPURegisterInfo::isConstRegisterClass(RC)
             ? constReg(Index, /*IsHalf=*/false)
             : RC->getRegister(Index);
}
