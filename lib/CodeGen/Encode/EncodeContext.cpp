//===- EncodeContext.cpp - Shared state of the module encoder -------------===//

#include "CodeGen/Encode/EncodeContext.h"
#include "Formats/HardwareOpcodes.h"
#include "Formats/InstructionWord.h"
#include "llvm/IR/GlobalVariable.h"

using namespace llvm;

uint32_t KGPUEncodeContext::get_CL_globals(KGPU::StartValue Value) const {
  return get_CL_globals(KGPU::getInfo(Value).Global);
}

uint32_t KGPUEncodeContext::get_CL_globals(StringRef Name) const {
  KGPU::KGPUGregInfo Info;
  const GlobalVariable *Global =
      KGPU::GlobalRegisters::getGlobalVariable(M, Name);
  if (!Global && Program.isKernel()) {
    // The runtime writes the register even if no kernel uses it.
    const KGPU::StartValueInfo *Value =
        Code.getPC() ? KGPU::findKernelStartValue(Name) : nullptr;
    return Value && (Value->NumWords || TM.Kernels.getOverview(M).UsesPrintf)
               ? TM.getRegisterInfo()->getISARegNum(
                     Value->in(KGPU::StartedProgram::Kernel).getFirst())
               : KGPUObj::NoRegister;
  }
  if (!TM.Globals.getGregInfofromGregMap(Global, Info) ||
      Info.BasePhysReg == KGPU::KGPUGregInfo::NotYetKnown ||
      Info.BasePhysReg == KGPU::KGPUGregInfo::NeverPhysical)
    return KGPUObj::NoRegister;
  return TM.getRegisterInfo()->getISARegNum(Info.BasePhysReg);
}

void KGPUEncodeContext::computeBranchCosts() {
  using F = CInstrIsaFLOW;
  for (const KGPUProgramFacts::Branch &B : Facts.Branches) {
    const uint64_t Word = Code.getWords()[B.PC];
    const int32_t Distance = F::Target.get(Word);
    const unsigned Opcode = F::getOpCode(Word);
    if (B.InMainBody && (Opcode == FLOW_BR || Opcode == FLOW_JUMP)) {
      const unsigned Cost = F::NopCount.get(Word) + 1;
      Facts.Main.BranchCost += Distance < 0 ? 4 * Cost : Cost;
      Facts.Main.HasBackwardBranch |= Distance < 0;
    }
    if (Distance > 0) {
      Facts.MaxForwardBranch =
          std::max<unsigned>(Facts.MaxForwardBranch, Distance);
      Facts.ForwardBranchSum += B.InEntryBlock ? Distance : 0;
    }
  }
}

void KGPUEncodeContext::finishCode() {
  Code.resolveReferences();
  for (const auto &Entry : FunctionNeeds)
    Facts.Registers.merge(Entry.second.Registers);
  computeBranchCosts();

  KGPUProgramObject::Section &Section = Object[SECT_HW_CODE];
  Section.Count = Code.getWords().size();
  Section.Bytes.reserve(Section.Count * sizeof(uint64_t));
  for (uint64_t Word : Code.getWords()) {
    char Bytes[sizeof(Word)];
    support::endian::write64le(Bytes, Word);
    Section.Bytes.append(Bytes, sizeof(Bytes));
  }
}
