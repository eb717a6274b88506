//===- Combiner.cpp - One instruction for the components of a vector ------===//
//
// Selection notes which values want neighbouring registers (COMBINEVEC). Where
// the same operation computes all of them, one vector instruction stands for
// it until registers are known: so the schedulers keep the operations together
// and in order, and one word may do for them. Nothing gets faster by that.
//
//===----------------------------------------------------------------------===//

#include "CodeGen/Target/Instr/Classes/ALUInstrInfo.h"
#include "CodeGen/Target/KGPUInstrInfo.h"
#include "CodeGen/Target/KGPUTargetMachine.h"
#include "CodeGen/Target/ModifierWord.h"
#include "CodeGen/Vectorize/Vectorizers.h"
#include "Passes.h"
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
    AU.setPreservesCFG();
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

/// Vector instructions have registers as operands only.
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

/// The instructions of this block that compute what \p Combine takes, if they
/// do the same.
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

/// The last of the lanes, if all of them can move there: nobody in between
/// needs one.
static MachineInstr *findPlace(const Lanes &Vector) {
  SmallPtrSet<const MachineInstr *, 8> Readers;
  const MachineRegisterInfo &MRI = Vector[0]->getMF()->getRegInfo();
  for (const MachineInstr *MI : Vector)
    for (const MachineInstr &Reader :
         MRI.use_instructions(MI->getOperand(0).getReg()))
      if (!Reader.isPHI())
        Readers.insert(&Reader);
  unsigned Met = 0;
  for (MachineInstr &MI : *Vector[0]->getParent()) {
    if (is_contained(Vector, &MI) && ++Met == Vector.size())
      return Readers.count(&MI) ? nullptr : &MI;
    if (Met && Readers.count(&MI))
      return nullptr;
  }
  return nullptr;
}

static bool makeVector(const Lanes &Vector) {
  MachineInstr *Last = Vector.size() < 2 ? nullptr : findPlace(Vector);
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

/// Whether \p MF hardly does anything but arithmetic. Vectors only keep others
/// from hiding what they wait for.
static bool isArithmeticDominated(const MachineFunction &MF) {
  unsigned All = 0, Others = 0;
  for (const MachineBasicBlock &Block : MF)
    for (const MachineInstr &MI : Block) {
      ++All;
      if (KGPUInstrInfo::isTextureInstruction(MI))
        return false;
      Others += KGPUInstrInfo::isEFU(MI) || KGPUInstrInfo::isLDST(MI);
    }
  return DominanceRatio * float(All) > float(Others);
}

bool KGPUCombiner::runOnMachineFunction(MachineFunction &MF) {
  const CompileOptions &Opts = KGPUTargetMachine::get(MF).CompileOpts;
  if (Opts.Program.isKernel() && !isArithmeticDominated(MF))
    return false;
  bool Changed = false;
  for (MachineBasicBlock &Block : MF)
    for (MachineInstr &MI : make_early_inc_range(Block))
      if (KGPUInstrInfo::isCombineInstruction(MI) &&
          makeVector(findLanes(MI))) {
        // Where an option asks for it, the vectoriser behind allocation joins
        // only what has such a note.
        if (Opts.NewVectorizer)
          MI.eraseFromParent();
        Changed = true;
      }
  return Changed;
}
