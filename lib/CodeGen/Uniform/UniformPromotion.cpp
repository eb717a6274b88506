//===- UniformPromotion.cpp - Promote uniform values to uniform registers -===//

#include "CodeGen/Uniform/UniformPromotion.h"
#include "Chip/TargetFeatures.h"
#include "CodeGen/State/RegisterHints.h"
#include "CodeGen/Target/Instr/Classes/ALUInstrInfo.h"
#include "CodeGen/Target/Instr/Classes/TEXInstrInfo.h"
#include "CodeGen/Target/KGPUInstrInfo.h"
#include "CodeGen/Target/KGPUTargetMachine.h"
#include "Passes.h"
#include "Support/CFGAnalyses.h"
#include "llvm/ADT/PostOrderIterator.h"
#include "llvm/ADT/SCCIterator.h"
#include "llvm/ADT/SetVector.h"
#include "llvm/CodeGen/MachineDominators.h"
#include "llvm/CodeGen/MachineFunctionPass.h"
#include "llvm/CodeGen/MachineLoopInfo.h"
#include "llvm/CodeGen/MachinePostDominators.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"
#include "llvm/InitializePasses.h"
#include "llvm/Support/CommandLine.h"

using namespace llvm;
using namespace llvm::KGPU;
using Info = KGPUInstrInfo;

/// Off: each copy waits for the scalar unit. Shaders with such copies took 12
/// cycles more than without promotion.
static cl::opt<bool>
    AlwaysCopies("uppf-cast-is-prof", cl::init(false), cl::Hidden,
                 cl::desc("Casting a uGPR to a GPR is always profitable"));
static cl::opt<bool> MayCopy(
    "uppf-may-cast", cl::init(true), cl::Hidden,
    cl::desc("Copy promoted results for those who need them elsewhere"));
static cl::opt<unsigned> MaxCopies(
    "uppf-bad-tolfac", cl::init(0), cl::Hidden,
    cl::desc("Percentage of a result's readers that may need a copy"));
static cl::opt<bool>
    NeedsDirectUser("uppf-no-scast", cl::init(true), cl::Hidden,
                    cl::desc("At least one reader must need no copy"));
static cl::opt<unsigned>
    MinUses("uppf-min-uses", cl::init(1), cl::Hidden,
            cl::desc("Readers that a promoted result must have"));
static cl::opt<unsigned>
    MinPromotions("uppf-min-promotions", cl::init(1), cl::Hidden,
                  cl::desc("Promote as many results as this, or none"));
/// Off: during a chain of promoted results, the ALU has time for other work
/// even if the first one is close to its use.
static cl::opt<unsigned> MinDistance(
    "uppf-use-distance", cl::init(0), cl::Hidden,
    cl::desc("Instructions from a promoted result to its last reader"));
/// On: they are rare in shaders, and both units take many cycles for them.
static cl::opt<bool>
    PromotesFunctions("uppf-lq", cl::init(true), cl::Hidden,
                      cl::desc("Promote results of elementary functions, too"));
static cl::opt<int>
    MaxRegisters("uppf-max-ugprs", cl::init(-1), cl::Hidden,
                 cl::desc("Limits the promotion of GPRs to UGPRs"));
static cl::opt<bool>
    PromotesHalves("uppf-half", cl::init(true), cl::Hidden,
                   cl::desc("Always promote halves (using movp currently)"));
/// Off: in each iteration, the other units wait for the induction variables.
static cl::opt<bool> PromotesPhis("uppf-phi", cl::init(false), cl::Hidden,
                                  cl::desc("Promote phis"));
static cl::opt<unsigned>
    MaxPhis("uppf-max-loop-ind-var", cl::init(16), cl::Hidden,
            cl::desc("Promote fewer values of loops than this"));
static cl::opt<bool>
    SkipsPreamble("uppf-preamble", cl::init(true), cl::Hidden,
                  cl::desc("Do not promote preamble instructions"));
/// Off: the branch waits for the scalar unit. The latency of an ALU comparison
/// can be hidden.
static cl::opt<bool> PromotesConditions(
    "uppf-predicates", cl::init(false), cl::Hidden,
    cl::desc("Let the scalar unit set the conditions of branches"));
/// Off: it saves registers, but texture samples wait for operands in uniform
/// registers.
static cl::opt<bool>
    PromotesVectors("uppf-mustvec", cl::init(false), cl::Hidden,
                    cl::desc("Promote registers that must follow each other"));
static cl::opt<bool> BreaksVectors(
    "uppf-break-mayvecs", cl::init(true), cl::Hidden,
    cl::desc("Promote registers that had better follow each other"));
static cl::opt<bool> RecomputesUniformity(
    "uppf-recompute-uniformity", cl::init(true), cl::Hidden,
    cl::desc("Off: promote arithmetic only that selection found uniform"));
static cl::opt<bool>
    PropagatesUniformity("uppf-propagate-uniformity", cl::init(true),
                         cl::Hidden,
                         cl::desc("Promote what comes of uniform values"));

namespace {
class KGPUUGPRPromote : public MachineFunctionPass {
public:
  static char ID;
  KGPUUGPRPromote() : MachineFunctionPass(ID) {}
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    KGPU::setPreservesCFG(AU);
    AU.addRequired<MachineDominatorTree>();
    AU.addRequired<MachineLoopInfo>();
    AU.addRequired<MachinePostDominatorTree>();
    MachineFunctionPass::getAnalysisUsage(AU);
  }
  bool runOnMachineFunction(MachineFunction &MF) override;

private:
  bool isInPreamble(const MachineBasicBlock &Block) const {
    return TM->Preambles.isInPreamble(Block) ||
           TM->Preambles.FakePreambleBlocks.count(&Block);
  }
  void findUniformBlocks(MachineFunction &MF);
  void addLoops();
  /// Whether \p Block is in a loop in which no branch diverges.
  bool isInUniformLoop(const MachineBasicBlock &Block) const {
    return UniformBlocks.count(&Block) &&
           getAnalysis<MachineLoopInfo>().getLoopFor(&Block);
  }
  bool rejectDivergentLoops();
  bool endsUniformly(const MachineBasicBlock &Block) const;
  bool isInUniformBlock(const MachineInstr &MI) const {
    return UniformBlocks.count(MI.getParent());
  }
  bool isInUniformRegister(const MachineOperand &MO) const;
  bool isUniform(Register Reg) const;
  bool hasUniformOperands(const MachineInstr &MI) const;
  bool canHoist(const MachineInstr &MI) const;
  bool isPromotable(const MachineInstr &MI) const;
  bool canUseUniformRegister(const MachineInstr &MI) const;
  bool isCondition(const MachineInstr &MI) const;
  bool canRead(const MachineInstr &MI, const MachineOperand &MO) const;
  bool isReadable(Register Reg) const;
  bool isProfitable(Register Reg) const;
  bool hasDistantUse(const MachineInstr &Def) const;
  bool isPartOfChain(Register Reg) const;
  bool isUseful(Register Reg) const;
  bool isPredicate(Register Reg) const {
    return MRI->getRegClass(Reg) == &PredRCRegClass;
  }
  void findPromotable(MachineFunction &MF, bool Hoists);
  unsigned countFree(const MachineFunction &MF) const;
  unsigned getPressure() const;
  void insertCopy(MachineInstr &MI) const;
  void dropVectorHints(Register Reg) const;
  void promote(Register Reg) const;
  MachineBasicBlock &getUniformBlock(MachineInstr &MI) const;

  const KGPUTargetMachine *TM;
  MachineRegisterInfo *MRI;
  /// Blocks that all lanes execute together.
  SmallPtrSet<const MachineBasicBlock *, 8> UniformBlocks;
  /// Loops with branches that may diverge.
  SmallPtrSet<const MachineLoop *, 4> Rejected;
  SetVector<Register> Promoted;
};
} // namespace

char KGPUUGPRPromote::ID = 0;
INITIALIZE_PASS_BEGIN(KGPUUGPRPromote, "kgpu-uppf",
                      "KGPU uGPR Propagate, Promote and Fold", false, false)
INITIALIZE_PASS_DEPENDENCY(MachineDominatorTree)
INITIALIZE_PASS_DEPENDENCY(MachineLoopInfo)
INITIALIZE_PASS_DEPENDENCY(MachinePostDominatorTree)
INITIALIZE_PASS_END(KGPUUGPRPromote, "kgpu-uppf",
                    "KGPU uGPR Propagate, Promote and Fold", false, false)

FunctionPass *llvm::createKGPUUPPF() { return new KGPUUGPRPromote; }

//===----------------------------------------------------------------------===//
// Uniform blocks
//===----------------------------------------------------------------------===//

/// Finds the blocks that post-dominate the entry, outside of loops. The whole
/// preamble is uniform, since one lane executes it, but promotion is seldom
/// profitable there.
void KGPUUGPRPromote::findUniformBlocks(MachineFunction &MF) {
  UniformBlocks.clear();
  const auto &Tree = getAnalysis<MachinePostDominatorTree>();
  for (auto Part = scc_begin(&MF); !Part.isAtEnd(); ++Part)
    if (MachineBasicBlock *Block = Part->front();
        !Part.hasCycle() &&
        (isInPreamble(*Block) ? !SkipsPreamble
                              : Tree.dominates(Block, &MF.front())))
      UniformBlocks.insert(Block);
  if (PromotesPhis)
    addLoops();
}

/// Adds the loops whose immediate dominator is uniform, unless they are known
/// to have divergent branches.
void KGPUUGPRPromote::addLoops() {
  const auto &Tree = getAnalysis<MachineDominatorTree>();
  for (MachineLoop *L :
       getAnalysis<MachineLoopInfo>().getBase().getLoopsInPreorder()) {
    const MachineDomTreeNode *Before = Tree.getNode(L->getHeader())->getIDom();
    if (!Rejected.count(L) && Before && UniformBlocks.count(Before->getBlock()))
      UniformBlocks.insert(L->block_begin(), L->block_end());
  }
}

/// Whether \p Block ends in a uniform branch.
bool KGPUUGPRPromote::endsUniformly(const MachineBasicBlock &Block) const {
  return all_of(Block.terminators(), [&](const MachineInstr &MI) {
    return all_of(MI.explicit_uses(), [&](const MachineOperand &MO) {
      const MachineInstr *Condition = MO.isReg() && MO.getReg().isVirtual()
                                          ? MRI->getUniqueVRegDef(MO.getReg())
                                          : nullptr;
      return !MO.isReg() ||
             (Condition && InstrKind(*Condition).getClass() == KIC_ALU2 &&
              hasUniformOperands(*Condition));
    });
  });
}

/// Rejects the loops with divergent branches. Returns true if it finds new
/// ones.
bool KGPUUGPRPromote::rejectDivergentLoops() {
  const unsigned Before = Rejected.size();
  for (MachineLoop *L :
       getAnalysis<MachineLoopInfo>().getBase().getLoopsInPreorder())
    if (UniformBlocks.count(L->getHeader()) &&
        !all_of(L->blocks(), [&](const MachineBasicBlock *Block) {
          return endsUniformly(*Block);
        }))
      Rejected.insert(L);
  return Rejected.size() != Before;
}

//===----------------------------------------------------------------------===//
// Candidates
//===----------------------------------------------------------------------===//

bool KGPUUGPRPromote::isInUniformRegister(const MachineOperand &MO) const {
  const Register Reg = MO.getReg();
  return KGPUInstrInfo::isUniformReg(*MRI, Reg) || Promoted.contains(Reg);
}

/// Whether \p Reg has the same value in all lanes.
bool KGPUUGPRPromote::isUniform(Register Reg) const {
  const TargetRegisterClass *RC = Reg.isVirtual()
                                      ? MRI->getRegClass(Reg)
                                      : KGPURegisterInfo::getPhysRegClass(Reg);
  return KGPURegisterInfo::isUGPRRegisterClass(RC) ||
         KGPURegisterInfo::isConstRegisterClass(RC) || Promoted.contains(Reg);
}

/// Whether the scalar unit has the operation. Excludes moves: promoting one
/// only gives another move.
static bool isScalarOperation(InstrKind K) {
  switch (K.getClass()) {
  case KIC_MOV:
    return K.is(CVTr);
  case KIC_ALU2:
    return !K.is(BARYi, FLATi);
  case KIC_ALU3:
    return !ALU3InstrInfo::isMADInstruction(K) &&
           K.getISAOpcode() != ALU3_FSELECT &&
           K.getISAOpcode() != ALU3_ISAD16 && K.getISAOpcode() != ALU3_ISAD32;
  case KIC_EFU:
    return PromotesFunctions && getTargetFeatureFlag(KF_SUPPORTS_SCALAR_ALU);
  default:
    return false;
  }
}

/// Whether all operands of \p MI are uniform.
bool KGPUUGPRPromote::hasUniformOperands(const MachineInstr &MI) const {
  return all_of(MI.explicit_uses(), [&](const MachineOperand &MO) {
    return !MO.isReg() || (MO.getReg() && isUniform(MO.getReg()));
  });
}

/// Whether the operands of \p MI are available in the uniform block above it.
/// Physical registers always are. CREATE_REG is excluded, since lanes may write
/// its register after that block.
bool KGPUUGPRPromote::canHoist(const MachineInstr &MI) const {
  return all_of(MI.explicit_uses(), [&](const MachineOperand &MO) {
    if (!MO.isReg() || !MO.getReg().isVirtual() ||
        Promoted.contains(MO.getReg()))
      return true;
    const MachineInstr *Def = MRI->getUniqueVRegDef(MO.getReg());
    return Def && (Info::isFakeMove(*Def) ||
                   (isInUniformBlock(*Def) &&
                    !InstrKind(*Def).is(CREATE_REGi, CREATE_REGr)));
  });
}

static bool isCopyOrImmediate(const MachineInstr &MI) {
  return MI.isCopy() || InstrKind(MI).is(IMOVri, FMOVri, HIMOVri, HFMOVri);
}

/// The registers that have to be consecutive with \p Reg, including \p Reg.
static SmallVector<Register, 4> getVector(const MachineRegisterInfo &MRI,
                                          Register Reg) {
  if (!KGPURI::isMustVec(KGPURI::getKind(MRI, Reg)))
    return {Reg};
  const auto Hint = KGPURI::getVectorHint(MRI, Reg);
  SmallVector<Register, 4> Vector;
  for (unsigned N = 0; N != Hint.getLength(); ++N)
    Vector.push_back(Reg - Hint.Position + N);
  return Vector;
}

/// Whether options allow to promote \p Reg in spite of its allocation hint,
/// which moves with it or is dropped.
static bool canDropHint(const MachineRegisterInfo &MRI, Register Reg) {
  switch (KGPURI::getKind(MRI, Reg)) {
  case KGPURI::RegNone:
    return true;
  case KGPURI::RegMustVec:
    return PromotesVectors;
  case KGPURI::RegMayVec:
    return BreaksVectors;
  default:
    return false;
  }
}

/// Whether options allow to treat \p MI as uniform if its operands are.
static bool isUniformByOptions(const MachineInstr &MI) {
  if (RecomputesUniformity || MI.isPHI() || isCopyOrImmediate(MI))
    return PropagatesUniformity;
  return Mod::Uniformity.get(Info::getModifierVal(MI)) != 0;
}

/// Whether \p MI only computes the branch condition of its uniform block. The
/// scalar unit overwrites the predicates of inactive lanes, too, so the result
/// must not be used in other blocks.
bool KGPUUGPRPromote::isCondition(const MachineInstr &MI) const {
  return InstrKind(MI).getClass() == KIC_ALU2 && isInUniformBlock(MI) &&
         getTargetFeatureFlag(KF_SUPPORTS_SCALAR_ALU) &&
         all_of(MRI->use_nodbg_instructions(MI.getOperand(0).getReg()),
                [&](const MachineInstr &User) {
                  return User.getParent() == MI.getParent() &&
                         InstrKind(User).getClass() == KIC_FLOW;
                });
}

/// Whether the result of \p MI can be in a uniform register.
bool KGPUUGPRPromote::canUseUniformRegister(const MachineInstr &MI) const {
  const Register Result = MI.getOperand(0).getReg();
  if (!Result.isVirtual() || !MRI->hasOneDef(Result) ||
      !canDropHint(*MRI, Result))
    return false;
  const TargetRegisterClass *RC = MRI->getRegClass(Result);
  return RC == &FullRCRegClass || (PromotesHalves && RC == &HalfRCRegClass) ||
         (PromotesConditions && isPredicate(Result) && isCondition(MI));
}

/// Whether the scalar unit can execute \p MI, in its block or a uniform one
/// above.
bool KGPUUGPRPromote::isPromotable(const MachineInstr &MI) const {
  if (MI.getNumExplicitDefs() != 1 || MI.hasUnmodeledSideEffects() ||
      Info::isRelAddrInstruction(MI) || Info::isFakeMove(MI) ||
      !canUseUniformRegister(MI))
    return false;
  return (isCopyOrImmediate(MI) ||
          (MI.isPHI() && isInUniformLoop(*MI.getParent())) ||
          isScalarOperation(InstrKind(MI))) &&
         isUniformByOptions(MI) && hasUniformOperands(MI) &&
         (isInUniformBlock(MI) || canHoist(MI));
}

/// Whether operand \p MO of \p MI can be a uniform register.
bool KGPUUGPRPromote::canRead(const MachineInstr &MI,
                              const MachineOperand &MO) const {
  const InstrKind K(MI);
  if (MI.getNumExplicitDefs() == 1 && MI.getOperand(0).isReg() &&
      Promoted.contains(MI.getOperand(0).getReg()))
    return true;
  if (Info::isCombineInstruction(K))
    return BreaksVectors;
  if (Info::isFakeInstruction(K) || MI.isPHI() || MI.isInlineAsm())
    return false;
  if (Info::isRelAddrInstruction(MI))
    return false;
  switch (K.getClass()) {
  case KIC_MOV: {
    constexpr unsigned MaxScalarOperands = 4; // Vector moves have more.
    return MI.getNumExplicitOperands() <= MaxScalarOperands;
  }
  case KIC_ALU2:
  case KIC_ALU3:
    return none_of(MI.explicit_uses(), [&](const MachineOperand &Other) {
      return &Other != &MO && Other.isReg() && Other.getReg() &&
             isUniform(Other.getReg());
    });
  case KIC_TEX:
    return PromotesVectors && TEXInstrInfo::canBeUniform(MI, MO);
  case KIC_FLOW:
    return true;
  default:
    return false;
  }
}

/// Whether all users of \p Reg can use it in a uniform register.
bool KGPUUGPRPromote::isReadable(Register Reg) const {
  return all_of(MRI->use_nodbg_operands(Reg), [&](const MachineOperand &MO) {
    return canRead(*MO.getParent(), MO);
  });
}

/// Whether the result of \p Def has a use in another block, or at least
/// MinDistance instructions below.
bool KGPUUGPRPromote::hasDistantUse(const MachineInstr &Def) const {
  if (!MinDistance)
    return true;
  SmallPtrSet<const MachineInstr *, 8> Near;
  unsigned Distance = 0;
  for (auto I = std::next(Def.getIterator());
       I != Def.getParent()->instr_end() && Distance < MinDistance; ++I) {
    Distance += !Info::isFakeInstruction(InstrKind(*I));
    if (Distance < MinDistance)
      Near.insert(&*I);
  }
  return any_of(MRI->use_nodbg_instructions(Def.getOperand(0).getReg()),
                [&](const MachineInstr &User) { return !Near.count(&User); });
}

/// Whether few enough uses of \p Reg would need a copy to a general register.
bool KGPUUGPRPromote::isProfitable(Register Reg) const {
  unsigned Uses = 0, Copies = 0;
  for (const MachineOperand &MO : MRI->use_nodbg_operands(Reg)) {
    ++Uses;
    Copies += !canRead(*MO.getParent(), MO);
  }
  if (Uses < MinUses || !hasDistantUse(*MRI->getUniqueVRegDef(Reg)))
    return false;
  return !Copies || (MayCopy && getVector(*MRI, Reg).size() == 1 &&
                     !(NeedsDirectUser && Copies == Uses) &&
                     (AlwaysCopies || 100 * Copies <= MaxCopies * Uses));
}

/// Whether \p Reg has a promoted operand or user. Without one, a hoisted result
/// or a move takes the scalar unit as long as the ALU.
bool KGPUUGPRPromote::isPartOfChain(Register Reg) const {
  return any_of(MRI->getUniqueVRegDef(Reg)->explicit_uses(),
                [&](const MachineOperand &MO) {
                  return MO.isReg() && Promoted.contains(MO.getReg());
                }) ||
         any_of(MRI->use_nodbg_instructions(Reg), [&](const MachineInstr &MI) {
           return MI.getNumExplicitDefs() == 1 &&
                  Promoted.contains(MI.getOperand(0).getReg());
         });
}

/// Whether the scalar unit has more to do for \p Reg than a move.
bool KGPUUGPRPromote::isUseful(Register Reg) const {
  const MachineInstr &MI = *MRI->getUniqueVRegDef(Reg);
  return (isInUniformBlock(MI) && !isCopyOrImmediate(MI)) || isPartOfChain(Reg);
}

/// Finds the results to promote, operands before their users. With \p Hoists,
/// this includes results in non-uniform blocks, which have to be hoisted.
void KGPUUGPRPromote::findPromotable(MachineFunction &MF, bool Hoists) {
  Promoted.clear();
  // PHIs of loops depend on each other: assume that all of them are uniform,
  // and remove the others below.
  for (MachineBasicBlock &Block : MF)
    if (isInUniformLoop(Block))
      for (const MachineInstr &Phi : Block.phis())
        if (Promoted.size() + 1 < MaxPhis)
          Promoted.insert(Phi.getOperand(0).getReg());
  for (MachineBasicBlock *Block :
       ReversePostOrderTraversal<MachineFunction *>(&MF))
    if (UniformBlocks.count(Block) || (Hoists && !isInPreamble(*Block)))
      for (const MachineInstr &MI : *Block)
        if (isPromotable(MI))
          Promoted.insert(MI.getOperand(0).getReg());
  // Dropping a result can make its operands and users useless, too.
  auto IsUseless = [&](Register Reg) {
    const auto Vector = getVector(*MRI, Reg);
    return !isPromotable(*MRI->getUniqueVRegDef(Reg)) || !isProfitable(Reg) ||
           !all_of(Vector, [&](Register R) { return Promoted.contains(R); }) ||
           none_of(Vector, [&](Register R) { return isUseful(R); });
  };
  const auto DropUseless = [&] {
    while (Promoted.remove_if(IsUseless))
      ;
  };
  DropUseless();
  // Drop users rather than their operands.
  while (Promoted.size() > unsigned(MaxRegisters)) {
    Promoted.pop_back();
    DropUseless();
  }
  if (Promoted.size() < MinPromotions)
    Promoted.clear();
}

/// The number of uniform registers that are unused, less the virtual ones.
unsigned KGPUUGPRPromote::countFree(const MachineFunction &MF) const {
  const BitVector Reserved = MRI->getTargetRegisterInfo()->getReservedRegs(MF);
  unsigned Free = count_if(UGPRCRegClass, [&](MCPhysReg Reg) {
    return !Reserved.test(Reg) && MRI->reg_nodbg_empty(Reg);
  });
  for (unsigned N = 0; N != MRI->getNumVirtRegs(); ++N)
    if (const Register Reg = Register::index2VirtReg(N);
        !MRI->reg_nodbg_empty(Reg) && KGPUInstrInfo::isUniformReg(*MRI, Reg))
      Free -= Free != 0;
  return Free;
}

/// The nearest uniform block that dominates \p MI, which can be its own.
MachineBasicBlock &KGPUUGPRPromote::getUniformBlock(MachineInstr &MI) const {
  const MachineDomTreeNode *Node =
      getAnalysis<MachineDominatorTree>().getNode(MI.getParent());
  while (!UniformBlocks.count(Node->getBlock()))
    Node = Node->getIDom();
  return *Node->getBlock();
}

/// The highest number of promoted results that are live at the same time. Those
/// with a use in another uniform block or in the ALU count as live to the end.
unsigned KGPUUGPRPromote::getPressure() const {
  DenseMap<Register, unsigned> Indexes;
  for (Register Reg : Promoted)
    Indexes.try_emplace(Reg, Indexes.size());
  std::vector<unsigned> Ends(Promoted.size() + 1);
  unsigned Live = 0, Max = 0;
  for (Register Reg : Promoted) {
    const MachineBasicBlock &Block =
        getUniformBlock(*MRI->getUniqueVRegDef(Reg));
    size_t End = 0;
    for (MachineInstr &User : MRI->use_nodbg_instructions(Reg)) {
      const auto Next = User.getNumExplicitDefs() == 1
                            ? Indexes.find(User.getOperand(0).getReg())
                            : Indexes.end();
      End = std::max<size_t>(End, Next == Indexes.end() ||
                                          &getUniformBlock(User) != &Block
                                      ? Promoted.size()
                                      : Next->second);
    }
    if (!isPredicate(Reg)) { // Predicates need no uniform register.
      ++Ends[End];
      Max = std::max(Max, ++Live);
    }
    Live -= Ends[Indexes[Reg]];
  }
  return Max;
}

/// Copies the result of \p MI to a general register, for the users that can't
/// use a uniform one.
void KGPUUGPRPromote::insertCopy(MachineInstr &MI) const {
  const Register Reg = MI.getOperand(0).getReg(),
                 Copy = MRI->createVirtualRegister(MRI->getRegClass(Reg));
  for (MachineOperand &MO : make_early_inc_range(MRI->use_nodbg_operands(Reg)))
    if (!canRead(*MO.getParent(), MO))
      MO.setReg(Copy);
  MachineBasicBlock &Block = *MI.getParent();
  BuildMI(
      Block, MI.isPHI() ? Block.getFirstNonPHI() : std::next(MI.getIterator()),
      MI.getDebugLoc(),
      MI.getMF()->getSubtarget().getInstrInfo()->get(TargetOpcode::COPY), Copy)
      .addReg(Reg);
}

/// Removes the hints that \p Reg should be consecutive with other registers.
void KGPUUGPRPromote::dropVectorHints(Register Reg) const {
  SmallPtrSet<MachineInstr *, 2> Markers;
  for (MachineInstr &User : MRI->use_nodbg_instructions(Reg))
    if (Info::isCombineInstruction(User))
      Markers.insert(&User);
  for (MachineInstr *Marker : Markers)
    Marker->eraseFromParent();
  if (KGPURI::getKind(*MRI, Reg) != KGPURI::RegMayVec)
    return;
  const auto Hint = KGPURI::getVectorHint(*MRI, Reg);
  KGPURI::resetRegHint(*MRI, Reg - Hint.Position, Hint.getLength());
}

/// Changes the definition of \p Reg to one by the scalar unit.
void KGPUUGPRPromote::promote(Register Reg) const {
  MachineInstr &MI = *MRI->getUniqueVRegDef(Reg);
  if (isPredicate(Reg)) {
    Info::setModifierVal(MI, Info::getModifierVal(MI) | Mod::UniformPredicate);
    return;
  }
  if (!isInUniformBlock(MI)) {
    MachineBasicBlock &To = getUniformBlock(MI);
    To.splice(To.getFirstTerminator(), MI.getParent(), MI.getIterator());
  }
  dropVectorHints(Reg);
  if (!isReadable(Reg))
    insertCopy(MI);
  MRI->setRegClass(Reg, MRI->getRegClass(Reg) == &HalfRCRegClass
                            ? &HUGPRCRegClass
                            : &UGPRCRegClass);
}

bool KGPUUGPRPromote::runOnMachineFunction(MachineFunction &MF) {
  TM = &KGPUTargetMachine::get(MF);
  if (TM->CompileOpts.DisableOptForLargeShader)
    return false;
  MRI = &MF.getRegInfo();
  Rejected.clear();
  do {
    findUniformBlocks(MF);
    findPromotable(MF, /*Hoists=*/true);
  } while (rejectDivergentLoops());
  // The allocator must not have to split or spill uniform registers, since it
  // could insert definitions in non-uniform blocks.
  const unsigned Free = countFree(MF);
  if (getPressure() > Free)
    findPromotable(MF, /*Hoists=*/false);
  if (getPressure() > Free)
    return false;
  for (Register Reg : Promoted)
    promote(Reg);
  return !Promoted.empty();
}
