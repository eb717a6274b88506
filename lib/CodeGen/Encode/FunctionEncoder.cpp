//===- FunctionEncoder.cpp - Encode the instructions of a function --------===//

#include "CodeGen/Encode/FunctionEncoder.h"
#include "Chip/TargetFeatures.h"
#include "CodeGen/Encode/EmbeddedAssembly.h"
#include "IR/KernelQueries.h"

using namespace llvm;

/// Some chips ignore an alias between a move to the address register and its
/// unlock, or in predicated code.
void KGPUFunctionEncoder::checkAliasRegions(const MachineFunction &MF) const {
  const KGPUWorkarounds &Workarounds = getTargetFeatures().getWorkarounds();
  const bool CheckLocks =
      Workarounds.NoAliasInLockMk5() || Workarounds.NoAliasInLockMk6();
  const bool CheckPredication = !Context.TM.CompileOpts.JoinPointFlag &&
                                (Workarounds.NoAliasInPredicationMk5() ||
                                 Workarounds.NoAliasInPredicationMk6());
  if (!CheckLocks && !CheckPredication)
    return;
  bool Predicated = false;
  for (const MachineBasicBlock &MBB : MF) {
    bool Locked = false;
    for (const MachineInstr &MI : MBB) {
      const InstrKind Kind(MI);
      const bool IsAlias = SYNCInstrInfo::isAliasInstruction(MI);
      if (Kind.is(KGPU::PREDT, KGPU::PREDF, KGPU::PREDE))
        Predicated = !Kind.is(KGPU::PREDE);
      KCLC_ASSERT(!(IsAlias && Locked && CheckLocks) &&
                  "Alias cannot be in lock region");
      KCLC_ASSERT(!(IsAlias && Predicated && CheckPredication) &&
                  "Cannot apply prediction in the BB with alias");
      if (MOVCVTInstrInfo::isMOVA0Instr(MI))
        Locked = true;
      else if (KGPUInstrInfo::carriesUnlockBit(
                   KGPUInstrInfo::getModifierVal(MI)))
        Locked = false;
    }
  }
}

/// The hardware writes the local ID into registers even if the kernel doesn't
/// use it.
void KGPUFunctionEncoder::countLocalIDs() {
  auto Count = [this](KGPU::StartValue Value) {
    const uint32_t Number = Context.get_CL_globals(Value);
    if (Number != KGPUObj::NoRegister)
      Context.Facts.Registers.addFull(Number, nullptr);
  };
  Count(KGPU::StartValue::LocalId);
  if (Context.TM.UsesLocalLinearId)
    Count(KGPU::StartValue::LocalLinearId);
}

void KGPUFunctionEncoder::encode(const MachineInstr &MI) {
  KGPUMachineCode &Code = Context.Code;
  KCLC_ASSERT(!(MI.getOpcode() == KGPU::SHPS && Code.getPC() != 0 &&
                Context.TM.hasEarlyPreamble()) &&
              "SHPS must be first instruction");
  auto Add = [&](uint64_t Word) {
    if (Lines)
      Lines->record(Code.getPC(), MI.getDebugLoc());
    Code.add(Word);
  };
  if (MI.isInlineAsm()) {
    Encoder.countRegisters(MI);
    for (uint64_t Word : assembleInline(MI, Context.TM))
      Add(Word);
  } else if (const Optional<uint64_t> Word = Encoder.encode(MI)) {
    Add(*Word);
  }
}

void KGPUFunctionEncoder::encode(MachineFunction &MF) {
  const KGPUTargetMachine &TM = Context.TM;
  KGPUProgramFacts &Facts = Context.Facts;
  checkAliasRegions(MF);
  if (TM.hasEarlyPreamble() && TM.Preambles.getPreambleLastBlock(MF))
    Facts.HasPreamble = true;

  const unsigned Start = Context.Code.getPC();
  const KGPURegisterFootprint Before = Facts.Registers;
  if (Lines)
    Lines->startFunction();
  Context.Code.setEntry(MF.getFunction(), MF.front());
  for (const MachineBasicBlock &MBB : MF) {
    Encoder.startBlock(MBB);
    Context.Code.startBlock(MBB);
    if (!TM.Preambles.isInPreamble(MBB))
      Facts.NumInstrsOutsidePreamble += MBB.size();
    for (const MachineInstr &MI : MBB.instrs())
      encode(MI);
  }
  if (Lines)
    Lines->endFunction();
  if (KGPU::isOpenclKernelFunction(MF.getFunction()))
    countLocalIDs();
  KGPUFunctionNeeds &Needs = Context.FunctionNeeds[&MF.getFunction()];
  Needs.NumWords = Context.Code.getPC() - Start;
  Needs.Registers = Facts.Registers;
  Facts.Registers = Before;
}
