//===- Combiner.cpp - Merge component-wise operations before allocation ---===//
//
// Replaces identical operations that compute the components of a vector with
// one VECTOR pseudo instruction, so that the schedulers keep them together.
// Instruction selection has marked the components with COMBINEVEC, since they
// should get consecutive registers:
//
//   %4 = IADDrr %0, %2
//   %5 = IADDrr %1, %3         =>     %4, %5 = VECTOR IADDrr, %0, %1, %2, %3
//   COMBINEVEC %4, %5
//
// After register allocation, VECTOR is expanded to the single operations again.
// PostRAVectorizer can then replace these with one instruction and a repeat
// count. That takes as many cycles, but only one instruction word: it saves
// code size, not time.
//
// The pass only runs if the driver requests it (OPT_PRE_RA_COMBINER), or with
// `disable-pre-ra-combiner=0`. Kernels are only changed if they contain few
// slow instructions, such as loads. In others, the schedulers need single
// operations to fill the time until these are complete.
//
//===----------------------------------------------------------------------===//

#include "CodeGen/Target/Instr/Classes/ALUInstrInfo.h"
#include "CodeGen/Target/KGPUInstrInfo.h"
#include "CodeGen/Target/KGPUTargetMachine.h"
#include "CodeGen/Target/ModifierWord.h"
#include "CodeGen/Vectorize/Vectorizers.h"
#include "Passes.h"
#include "Support/CFGAnalyses.h"
#include "llvm/CodeGen/MachineFunctionPass.h"
#include "llvm/CodeGen/MachineInstrBuilder.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"
#include "llvm/Support/CommandLine.h"

using namespace llvm;
using namespace llvm::KGPU;

static cl::opt<float> DominanceRatio(
    "alu-dominance-ratio", cl::init(0.025f), cl::Hidden,
    cl::desc("Set a ratio to decide if a function is ALU-dominated or not"));

namespace llvm {
class KGPUCombiner : public MachineFunctionPass {
public:
  static char ID;
  KGPUCombiner() : MachineFunctionPass(ID) {}
  StringRef getPassName() const override { return "pre-RA Combiner for KGPU"; }
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    KGPU::setPreservesCFG(AU);
    MachineFunctionPass::getAnalysisUsage(AU);
  }
  bool runOnMachineFunction(MachineFunction &MF) override;
};
} // namespace llvm

char KGPUCombiner::ID = 0;
INITIALIZE_PASS(KGPUCombiner, "kgpu-combiner", "pre-RA Combiner for KGPU",
                false, false)

FunctionPass *llvm::createKGPUCombiner() { return new KGPUCombiner; }

static constexpr unsigned MaxLanes = 4, MaxSources = 3;

using Lanes = SmallVector<MachineInstr *, MaxLanes>;

/// Whether a VECTOR can contain \p MI: all its operands have to be registers.
static bool canBeLane(const MachineInstr &MI) {
  const KGPUInstrClass Class = KGPUInstrInfo::getInstrClass(MI);
  if ((Class != KIC_MOV && Class != KIC_ALU2 && Class != KIC_ALU3) ||
      MI.getNumExplicitDefs() != 1 || MI.isBundled() ||
      MI.getNumOperands() != MI.getNumExplicitOperands() ||
      KGPUInstrInfo::isRelAddrInstruction(MI) ||
      KGPUInstrInfo::isInterpolationInstr(MI) ||
      ALU3InstrInfo::isMMAD32Instruction(MI) ||
      Mod::Rpt.get(KGPUInstrInfo::getModifierVal(MI)))
    return false;
  const unsigned Last = MI.getNumExplicitOperands() - 1;
  if (Last > MaxSources + 1 || !MI.getOperand(Last).isImm())
    return false;
  const MachineRegisterInfo &MRI = MI.getMF()->getRegInfo();
  return all_of(make_range(MI.operands_begin(), MI.operands_begin() + Last),
                [&](const MachineOperand &MO) {
                  return MO.isReg() && !MO.getSubReg() &&
                         (MO.getReg().isVirtual() ||
                          (MO.isUse() && MRI.isConstantPhysReg(MO.getReg())));
                });
}

/// The definitions of the operands of \p Combine. Returns an empty list unless
/// they are identical operations in its block.
static Lanes findLanes(const MachineInstr &Combine) {
  const MachineRegisterInfo &MRI = Combine.getMF()->getRegInfo();
  Lanes Found;
  for (const MachineOperand &MO : Combine.explicit_uses()) {
    if (!MO.isReg())
      continue;
    MachineInstr *MI =
        MO.getReg().isVirtual() ? MRI.getUniqueVRegDef(MO.getReg()) : nullptr;
    if (!MI || MI->getParent() != Combine.getParent() || !canBeLane(*MI) ||
        is_contained(Found, MI))
      return {};
    if (!Found.empty() &&
        (MI->getOpcode() != Found[0]->getOpcode() ||
         KGPUInstrInfo::getModifierVal(*MI) !=
             KGPUInstrInfo::getModifierVal(*Found[0]) ||
         MRI.getRegClass(MO.getReg()) !=
             MRI.getRegClass(Found[0]->getOperand(0).getReg())))
      return {};
    Found.push_back(MI);
  }
  return Found;
}

/// The last lane in program order, before which the VECTOR can be inserted.
/// Returns null if an instruction in between uses one of the results.
static MachineInstr *findInsertPt(const Lanes &Vector) {
  SmallPtrSet<const MachineInstr *, 8> Users;
  const MachineRegisterInfo &MRI = Vector[0]->getMF()->getRegInfo();
  for (const MachineInstr *MI : Vector)
    for (const MachineInstr &User :
         MRI.use_instructions(MI->getOperand(0).getReg()))
      if (!User.isPHI())
        Users.insert(&User);
  unsigned NumFound = 0;
  for (MachineInstr &MI : *Vector[0]->getParent()) {
    if (is_contained(Vector, &MI) && ++NumFound == Vector.size())
      return Users.count(&MI) ? nullptr : &MI;
    if (NumFound && Users.count(&MI))
      return nullptr;
  }
  return nullptr;
}

static bool createVector(const Lanes &Vector) {
  MachineInstr *Last = Vector.size() < 2 ? nullptr : findInsertPt(Vector);
  if (!Last)
    return false;
  const MachineInstr &First = *Vector[0];
  const TargetInstrInfo &TII = *First.getMF()->getSubtarget().getInstrInfo();
  MachineInstrBuilder MIB =
      BuildMI(*Last->getParent(), Last, First.getDebugLoc(), TII.get(VECTORr));
  for (unsigned Lane = 0; Lane != MaxLanes; ++Lane)
    if (Lane < Vector.size())
      MIB.addDef(Vector[Lane]->getOperand(0).getReg());
    else
      MIB.addDef(HW_NULL0, RegState::Dead);
  const unsigned NumSources = First.getNumExplicitOperands() - 2;
  for (unsigned Source = 1; Source <= MaxSources; ++Source)
    for (unsigned Lane = 0; Lane != MaxLanes; ++Lane)
      MIB.addReg(Source <= NumSources && Lane < Vector.size()
                     ? Vector[Lane]->getOperand(Source).getReg()
                     : Register(HW_NULL0));
  MIB.addImm(Vector.size())
      .addImm(First.getOpcode())
      .addImm(0)
      .addImm(KGPUInstrInfo::getModifierVal(First));
  for (const MachineOperand &MO : MIB->uses())
    if (MO.isReg() && MO.getReg().isVirtual())
      First.getMF()->getRegInfo().clearKillFlags(MO.getReg());
  for (MachineInstr *MI : Vector)
    MI->eraseFromParent();
  return true;
}

/// Whether almost all instructions of \p MF are arithmetic. In other functions,
/// VECTORs restrict the schedulers when they hide the latency of slow units.
static bool isArithmeticDominated(const MachineFunction &MF) {
  unsigned All = 0, Slow = 0;
  for (const MachineBasicBlock &Block : MF)
    for (const MachineInstr &MI : Block) {
      ++All;
      if (KGPUInstrInfo::isTextureInstruction(MI))
        return false;
      Slow += KGPUInstrInfo::isEFU(MI) || KGPUInstrInfo::isLDST(MI);
    }
  return DominanceRatio * float(All) > float(Slow);
}

bool KGPUCombiner::runOnMachineFunction(MachineFunction &MF) {
  const CompileOptions &Opts = KGPUTargetMachine::get(MF).CompileOpts;
  if (Opts.Program.isKernel() && !isArithmeticDominated(MF))
    return false;
  bool Changed = false;
  for (MachineBasicBlock &Block : MF)
    for (MachineInstr &MI : make_early_inc_range(Block))
      if (KGPUInstrInfo::isCombineInstruction(MI) &&
          createVector(findLanes(MI))) {
        // Otherwise, PostRAVectorizer only merges results with a marker.
        if (Opts.NewVectorizer)
          MI.eraseFromParent();
        Changed = true;
      }
  return Changed;
}
