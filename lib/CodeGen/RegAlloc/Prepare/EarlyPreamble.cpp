//===- EarlyPreamble.cpp - Check whether the preamble can run early -------===//
//
// Checks whether the hardware can run the preamble early: on the scalar unit,
// before the first wave starts. That unit supports moves, loads and stores of
// constants, and most arithmetic, but no multiply-adds, for example. On some
// chips, it also lacks conversions from float to 16-bit integers. If the
// preamble contains an unsupported instruction, or belongs to another function
// than the first one, a wave has to run it. If several functions have one,
// waves run all of them.
//
// Only runs if early preambles are enabled.
//
//===----------------------------------------------------------------------===//

#include "Chip/TargetFeatures.h"
#include "CodeGen/RegAlloc/Prepare/BeforeAllocation.h"
#include "CodeGen/Target/KGPUInstrInfo.h"
#include "CodeGen/Target/KGPUTargetMachine.h"
#include "IR/KernelQueries.h"
#include "Passes.h"
#include "llvm/CodeGen/MachineFunctionPass.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"
#include "llvm/InitializePasses.h"

using namespace llvm;
using namespace llvm::KGPU;
using Info = KGPUInstrInfo;

namespace llvm {
class EarlyPreamble : public MachineFunctionPass {
public:
  static char ID;
  EarlyPreamble() : MachineFunctionPass(ID) {}
  bool runOnMachineFunction(MachineFunction &MF) override;
};
} // namespace llvm

char EarlyPreamble::ID = 0;
INITIALIZE_PASS(EarlyPreamble, "kgpu-early-preamble",
                "KGPU Early Preamble Pass", false, false)

FunctionPass *llvm::createKGPUEarlyPreamblePass() { return new EarlyPreamble; }

static bool convertsFloatToShortInteger(const MachineInstr &MI) {
  using Moves = MOVCVTInstrInfo;
  if (MI.getOpcode() != CVTr)
    return false;
  const auto Types = Moves::getCVTTypeOpd(MI);
  return Types == Moves::getCVTTypes(KGPU_DT_F32, KGPU_DT_U16) ||
         Types == Moves::getCVTTypes(KGPU_DT_F32, KGPU_DT_S16);
}

static bool copiesConstant(const MachineInstr &MI) {
  return MI.isCopy() &&
         KGPUInstrInfo::isConstReg(MI, MI.getOperand(1).getReg());
}

static bool isEarlyPreambleCandidate(const MachineInstr &MI) {
  const InstrKind K(MI);
  // Markers for the allocator become no machine code.
  if (Info::isFakeInstruction(K) && !MI.isCopy() && !MI.isPHI())
    return true;
  switch (K.getClass()) {
  case KIC_MOV:
    return !getTargetFeatures().getWorkarounds().NoNarrowingToUniform() ||
           !convertsFloatToShortInteger(MI);
  case KIC_ALU2:
  case KIC_EFU:
    return true;
  case KIC_ALU3:
    return !ALU3InstrInfo::isMADInstruction(K) && !K.has(ALU3::Sad) &&
           !K.is(FSELECTrrr, FSELECTirr, FSELECTrri);
  default:
    return copiesConstant(MI) || Info::isLDCK(K) || Info::isLDC(K) ||
           Info::isSTC(K) || Info::isSTSC(K) || Info::isLDGK(K) ||
           Info::isAliasRt(MI) ||
           K.is(EXTRACT_HALFREG, GETONE, GETLAST, GETLAST_MULTI, SHPE, SHPS);
  }
}

/// Whether \p F is the first function of the program: only its preamble can run
/// early.
static bool isFirstFunction(const Function &F) {
  return &F == &*find_if_not(*F.getParent(), [](const Function &Other) {
    return Other.isDeclaration();
  });
}

/// Whether no other function than \p F has a preamble, including those that
/// are selected later.
static bool hasOnlyPreamble(Function &F) {
  return none_of(*F.getParent(), [&F](Function &Other) {
    return &Other != &F && !Other.isDeclaration() &&
           findMainCode(Other) != &Other.getEntryBlock();
  });
}

bool EarlyPreamble::runOnMachineFunction(MachineFunction &MF) {
  KGPUTargetMachine &TM = KGPUTargetMachine::get(MF);
  Function &F = MF.getFunction();
  if (!TM.Preambles.getPreambleLastBlock(MF))
    return false;
  if (!isFirstFunction(F) || !hasOnlyPreamble(F) ||
      any_of(MF, [&TM](const MachineBasicBlock &MBB) {
        return TM.Preambles.isInPreamble(MBB) &&
               !all_of(MBB, isEarlyPreambleCandidate);
      }))
    TM.HasLatePreamble = true;
  return false;
}
