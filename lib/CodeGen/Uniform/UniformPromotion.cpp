//===- UniformPromotion.cpp - Work of whole waves for the scalar unit -----===//

#include "CodeGen/Uniform/UniformPromotion.h"
#include "Chip/TargetFeatures.h"
#include "CodeGen/State/RegisterHints.h"
#include "CodeGen/Target/Instr/Classes/ALUInstrInfo.h"
#include "CodeGen/Target/Instr/Classes/TEXInstrInfo.h"
#include "CodeGen/Target/KGPUInstrInfo.h"
#include "CodeGen/Target/KGPUTargetMachine.h"
#include "Passes.h"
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

/// Each copy waits for the scalar unit, which took 12 cycles more than it saved
/// in shaders that have some.
static cl::opt<bool>
    CopiesForOthers("uppf-cast-is-prof", cl::init(false), cl::Hidden,
                    cl::desc("Casting a uGPR to a GPR is always profitable"));
static cl::opt<bool> MayCopy(
    "uppf-may-cast", cl::init(true), cl::Hidden,
    cl::desc("Copy promoted results for those who need them elsewhere"));
static cl::opt<unsigned> MostCopies(
    "uppf-bad-tolfac", cl::init(0), cl::Hidden,
    cl::desc("Percentage of a result's readers that may need a copy"));
static cl::opt<bool>
    NeedsDirectReader("uppf-no-scast", cl::init(true), cl::Hidden,
                      cl::desc("At least one reader must need no copy"));
static cl::opt<unsigned>
    LeastReaders("uppf-min-uses", cl::init(1), cl::Hidden,
                 cl::desc("Readers that a promoted result must have"));
static cl::opt<unsigned>
    LeastPromotions("uppf-min-promotions", cl::init(1), cl::Hidden,
                    cl::desc("Promote as many results as this, or none"));
/// Off: only chains are promoted, which keep the scalar unit busy in between.
static cl::opt<unsigned> LeastDistance(
    "uppf-use-distance", cl::init(0), cl::Hidden,
    cl::desc("Instructions from a promoted result to its last reader"));
/// Rare in shaders, and each takes many cycles for the whole wave either way.
static cl::opt<bool>
    PromotesFunctions("uppf-lq", cl::init(true), cl::Hidden,
                      cl::desc("Promote results of elementary functions, too"));
static cl::opt<int>
    MostRegisters("uppf-max-ugprs", cl::init(-1), cl::Hidden,
                  cl::desc("Limits the promotion of GPRs to UGPRs"));
static cl::opt<bool>
    PromotesHalves("uppf-half", cl::init(true), cl::Hidden,
                   cl::desc("Always promote halves (using movp currently)"));
/// Off: the other units wait for the counters of each iteration.
static cl::opt<bool> PromotesPhis("uppf-phi", cl::init(false), cl::Hidden,
                                  cl::desc("Promote phis"));
static cl::opt<unsigned>
    MostPhis("uppf-max-loop-ind-var", cl::init(16), cl::Hidden,
             cl::desc("Promote fewer values of loops than this"));
static cl::opt<bool>
    LeavesPreamble("uppf-preamble", cl::init(true), cl::Hidden,
                   cl::desc("Do not promote preamble instructions"));
/// Off: the branch waits for the scalar unit, where idle cycles could have been
/// filled.
static cl::opt<bool> PromotesConditions(
    "uppf-predicates", cl::init(false), cl::Hidden,
    cl::desc("Let the scalar unit set the conditions of branches"));
/// Off: it saves registers, but samples wait for what they read there.
static cl::opt<bool>
    PromotesRows("uppf-mustvec", cl::init(false), cl::Hidden,
                 cl::desc("Promote registers that must follow each other"));
static cl::opt<bool>
    BreaksRows("uppf-break-mayvecs", cl::init(true), cl::Hidden,
               cl::desc("Promote registers that had better follow each other"));
static cl::opt<bool> FindsUniform(
    "uppf-recompute-uniformity", cl::init(true), cl::Hidden,
    cl::desc("Off: promote arithmetic only that selection found uniform"));
static cl::opt<bool>
    FollowsUniform("uppf-propagate-uniformity", cl::init(true), cl::Hidden,
                   cl::desc("Promote what comes of uniform values"));

namespace {
class KGPUUGPRPromote : public MachineFunctionPass {
public:
  static char ID;
  KGPUUGPRPromote() : MachineFunctionPass(ID) {}
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.setPreservesCFG();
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
  void findCommonBlocks(MachineFunction &MF);
  void addLoops();
  /// There all lanes take the same path at every branch.
  bool isInCommonLoop(const MachineBasicBlock &Block) const {
    return Common.count(&Block) &&
           getAnalysis<MachineLoopInfo>().getLoopFor(&Block);
  }
  bool rejectLoops();
  bool staysTogether(const MachineBasicBlock &Block) const;
  bool isCommon(const MachineInstr &MI) const {
    return Common.count(MI.getParent());
  }
  bool isInUniformRegister(const MachineOperand &MO) const;
  bool isShared(Register Reg) const;
  bool hasSharedOperands(const MachineInstr &MI) const;
  bool canRunEarlier(const MachineInstr &MI) const;
  bool isUniformWork(const MachineInstr &MI) const;
  bool canStandInUniform(const MachineInstr &MI) const;
  bool isCondition(const MachineInstr &MI) const;
  bool canRead(const MachineInstr &MI, const MachineOperand &MO) const;
  bool isReadable(Register Reg) const;
  bool isWorthIt(Register Reg) const;
  bool isFar(const MachineInstr &Def) const;
  bool isPartOfChain(Register Reg) const;
  bool isUseful(Register Reg) const;
  bool isPredicate(Register Reg) const {
    return MRI->getRegClass(Reg) == &PredRCRegClass;
  }
  void choose(MachineFunction &MF, bool InSides);
  unsigned countFree(const MachineFunction &MF) const;
  unsigned getPressure() const;
  void copyForOthers(MachineInstr &MI) const;
  void breakRow(Register Reg) const;
  void promote(Register Reg) const;
  MachineBasicBlock &getCommonBlock(MachineInstr &MI) const;

  const KGPUTargetMachine *TM;
  MachineRegisterInfo *MRI;
  /// The blocks that all lanes run together.
  SmallPtrSet<const MachineBasicBlock *, 8> Common;
  /// Loops in which lanes may diverge.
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
// Where
//===----------------------------------------------------------------------===//

/// Every path leads through them, and none comes back but in loops that all
/// lanes leave together. A preamble has one lane. What it does is seldom worth
/// a change.
void KGPUUGPRPromote::findCommonBlocks(MachineFunction &MF) {
  Common.clear();
  const auto &Tree = getAnalysis<MachinePostDominatorTree>();
  for (auto Part = scc_begin(&MF); !Part.isAtEnd(); ++Part)
    if (MachineBasicBlock *Block = Part->front();
        !Part.hasCycle() &&
        (isInPreamble(*Block) ? !LeavesPreamble
                              : Tree.dominates(Block, &MF.front())))
      Common.insert(Block);
  if (PromotesPhis)
    addLoops();
}

/// Adds loops that begin for all lanes at once, unless they are known to
/// diverge.
void KGPUUGPRPromote::addLoops() {
  const auto &Tree = getAnalysis<MachineDominatorTree>();
  for (MachineLoop *L :
       getAnalysis<MachineLoopInfo>().getBase().getLoopsInPreorder()) {
    const MachineDomTreeNode *Before = Tree.getNode(L->getHeader())->getIDom();
    if (!Rejected.count(L) && Before && Common.count(Before->getBlock()))
      Common.insert(L->block_begin(), L->block_end());
  }
}

/// Whether all lanes take the same path behind \p Block.
bool KGPUUGPRPromote::staysTogether(const MachineBasicBlock &Block) const {
  return all_of(Block.terminators(), [&](const MachineInstr &MI) {
    return all_of(MI.explicit_uses(), [&](const MachineOperand &MO) {
      const MachineInstr *Condition = MO.isReg() && MO.getReg().isVirtual()
                                          ? MRI->getUniqueVRegDef(MO.getReg())
                                          : nullptr;
      return !MO.isReg() ||
             (Condition && InstrKind(*Condition).getClass() == KIC_ALU2 &&
              hasSharedOperands(*Condition));
    });
  });
}

/// Finds the loops that lanes leave one by one. True if there was one.
bool KGPUUGPRPromote::rejectLoops() {
  const unsigned Before = Rejected.size();
  for (MachineLoop *L :
       getAnalysis<MachineLoopInfo>().getBase().getLoopsInPreorder())
    if (Common.count(L->getHeader()) &&
        !all_of(L->blocks(), [&](const MachineBasicBlock *Block) {
          return staysTogether(*Block);
        }))
      Rejected.insert(L);
  return Rejected.size() != Before;
}

//===----------------------------------------------------------------------===//
// What
//===----------------------------------------------------------------------===//

bool KGPUUGPRPromote::isInUniformRegister(const MachineOperand &MO) const {
  const Register Reg = MO.getReg();
  return KGPUInstrInfo::isUniformReg(*MRI, Reg) || Promoted.contains(Reg);
}

/// Whether all lanes have the register in common.
bool KGPUUGPRPromote::isShared(Register Reg) const {
  const TargetRegisterClass *RC = Reg.isVirtual()
                                      ? MRI->getRegClass(Reg)
                                      : KGPURegisterInfo::getPhysRegClass(Reg);
  return KGPURegisterInfo::isUGPRRegisterClass(RC) ||
         KGPURegisterInfo::isConstRegisterClass(RC) || Promoted.contains(Reg);
}

/// Whether the scalar unit knows the operation. Plain moves would only become
/// others.
static bool isKnownToScalarUnit(InstrKind K) {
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

/// Whether all lanes have the operands of \p MI in common.
bool KGPUUGPRPromote::hasSharedOperands(const MachineInstr &MI) const {
  return all_of(MI.explicit_uses(), [&](const MachineOperand &MO) {
    return !MO.isReg() || (MO.getReg() && isShared(MO.getReg()));
  });
}

/// Whether the last block in front of \p MI that all lanes run knows all that
/// it reads. Lanes may combine their values in uniform registers later.
bool KGPUUGPRPromote::canRunEarlier(const MachineInstr &MI) const {
  return all_of(MI.explicit_uses(), [&](const MachineOperand &MO) {
    if (!MO.isReg() || !MO.getReg().isVirtual() ||
        Promoted.contains(MO.getReg()))
      return true;
    const MachineInstr *Def = MRI->getUniqueVRegDef(MO.getReg());
    return Def &&
           (Info::isFakeMove(*Def) ||
            (isCommon(*Def) && !InstrKind(*Def).is(CREATE_REGi, CREATE_REGr)));
  });
}

static bool isCopyOrNumber(const MachineInstr &MI) {
  return MI.isCopy() || InstrKind(MI).is(IMOVri, FMOVri, HIMOVri, HFMOVri);
}

/// The registers that \p Reg must stay in a row with, itself among them.
static SmallVector<Register, 4> getRow(const MachineRegisterInfo &MRI,
                                       Register Reg) {
  if (!KGPURI::isMustVec(KGPURI::getKind(MRI, Reg)))
    return {Reg};
  const auto Hint = KGPURI::getVectorHint(MRI, Reg);
  SmallVector<Register, 4> Row;
  for (unsigned N = 0; N != Hint.getLength(); ++N)
    Row.push_back(Reg - Hint.Position + N);
  return Row;
}

/// Whether options let the wishes about the place of \p Reg go with it, or
/// drop.
static bool mayLeave(const MachineRegisterInfo &MRI, Register Reg) {
  switch (KGPURI::getKind(MRI, Reg)) {
  case KGPURI::RegNone:
    return true;
  case KGPURI::RegMustVec:
    return PromotesRows;
  case KGPURI::RegMayVec:
    return BreaksRows;
  default:
    return false;
  }
}

/// What options want to know of an instruction with shared operands.
static bool isTakenForUniform(const MachineInstr &MI) {
  if (FindsUniform || MI.isPHI() || isCopyOrNumber(MI))
    return FollowsUniform;
  return Mod::Uniformity.get(Info::getModifierVal(MI)) != 0;
}

/// Whether \p MI decides where all lanes go at the end of its block. The scalar
/// unit sets the predicate of lanes that are elsewhere, too.
bool KGPUUGPRPromote::isCondition(const MachineInstr &MI) const {
  return InstrKind(MI).getClass() == KIC_ALU2 && isCommon(MI) &&
         getTargetFeatureFlag(KF_SUPPORTS_SCALAR_ALU) &&
         all_of(MRI->use_nodbg_instructions(MI.getOperand(0).getReg()),
                [&](const MachineInstr &User) {
                  return User.getParent() == MI.getParent() &&
                         InstrKind(User).getClass() == KIC_FLOW;
                });
}

/// Whether there is a uniform register for the result of \p MI.
bool KGPUUGPRPromote::canStandInUniform(const MachineInstr &MI) const {
  const Register Result = MI.getOperand(0).getReg();
  if (!Result.isVirtual() || !MRI->hasOneDef(Result) || !mayLeave(*MRI, Result))
    return false;
  const TargetRegisterClass *RC = MRI->getRegClass(Result);
  return RC == &FullRCRegClass || (PromotesHalves && RC == &HalfRCRegClass) ||
         (PromotesConditions && isPredicate(Result) && isCondition(MI));
}

/// Whether the scalar unit can do \p MI.
bool KGPUUGPRPromote::isUniformWork(const MachineInstr &MI) const {
  if (MI.getNumExplicitDefs() != 1 || MI.hasUnmodeledSideEffects() ||
      Info::isRelAddrInstruction(MI) || Info::isFakeMove(MI) ||
      !canStandInUniform(MI))
    return false;
  return (isCopyOrNumber(MI) ||
          (MI.isPHI() && isInCommonLoop(*MI.getParent())) ||
          isKnownToScalarUnit(InstrKind(MI))) &&
         isTakenForUniform(MI) && hasSharedOperands(MI) &&
         (isCommon(MI) || canRunEarlier(MI));
}

/// Whether \p MI can find \p MO in a uniform register.
bool KGPUUGPRPromote::canRead(const MachineInstr &MI,
                              const MachineOperand &MO) const {
  const InstrKind K(MI);
  if (MI.getNumExplicitDefs() == 1 && MI.getOperand(0).isReg() &&
      Promoted.contains(MI.getOperand(0).getReg()))
    return true;
  if (Info::isCombineInstruction(K))
    return BreaksRows;
  if (Info::isFakeInstruction(K) || MI.isPHI() || MI.isInlineAsm())
    return false;
  if (Info::isRelAddrInstruction(MI))
    return false;
  switch (K.getClass()) {
  case KIC_MOV: {
    constexpr unsigned OperandsOfOne = 4; // Others move vectors.
    return MI.getNumExplicitOperands() <= OperandsOfOne;
  }
  case KIC_ALU2:
  case KIC_ALU3:
    return none_of(MI.explicit_uses(), [&](const MachineOperand &Other) {
      return &Other != &MO && Other.isReg() && Other.getReg() &&
             isShared(Other.getReg());
    });
  case KIC_TEX:
    return PromotesRows && TEXInstrInfo::canBeUniform(MI, MO);
  case KIC_FLOW:
    return true;
  default:
    return false;
  }
}

/// Whether all that need \p Reg can find it in a uniform register.
bool KGPUUGPRPromote::isReadable(Register Reg) const {
  return all_of(MRI->use_nodbg_operands(Reg), [&](const MachineOperand &MO) {
    return canRead(*MO.getParent(), MO);
  });
}

/// Whether somebody needs the result of \p Def late, or in another block.
bool KGPUUGPRPromote::isFar(const MachineInstr &Def) const {
  if (!LeastDistance)
    return true;
  SmallPtrSet<const MachineInstr *, 8> Near;
  unsigned Distance = 0;
  for (auto I = std::next(Def.getIterator());
       I != Def.getParent()->instr_end() && Distance < LeastDistance; ++I) {
    Distance += !Info::isFakeInstruction(InstrKind(*I));
    if (Distance < LeastDistance)
      Near.insert(&*I);
  }
  return any_of(MRI->use_nodbg_instructions(Def.getOperand(0).getReg()),
                [&](const MachineInstr &User) { return !Near.count(&User); });
}

/// Whether enough of those who need \p Reg can read it in a uniform register.
bool KGPUUGPRPromote::isWorthIt(Register Reg) const {
  unsigned Readers = 0, Copies = 0;
  for (const MachineOperand &MO : MRI->use_nodbg_operands(Reg)) {
    ++Readers;
    Copies += !canRead(*MO.getParent(), MO);
  }
  if (Readers < LeastReaders || !isFar(*MRI->getUniqueVRegDef(Reg)))
    return false;
  return !Copies || (MayCopy && getRow(*MRI, Reg).size() == 1 &&
                     !(NeedsDirectReader && Copies == Readers) &&
                     (CopiesForOthers || 100 * Copies <= MostCopies * Readers));
}

/// Whether \p Reg comes from a promoted result, or leads to one. Moving a
/// single one takes as long as computing it where it is.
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

/// Whether promoting \p Reg is more than moving it.
bool KGPUUGPRPromote::isUseful(Register Reg) const {
  const MachineInstr &MI = *MRI->getUniqueVRegDef(Reg);
  return (isCommon(MI) && !isCopyOrNumber(MI)) || isPartOfChain(Reg);
}

/// Finds the results that can stand in uniform registers, operands first. Those
/// of blocks that only some lanes run, or several times, come with \p InSides.
void KGPUUGPRPromote::choose(MachineFunction &MF, bool InSides) {
  Promoted.clear();
  // The values of loops depend on each other: all until one proves different.
  for (MachineBasicBlock &Block : MF)
    if (isInCommonLoop(Block))
      for (const MachineInstr &Phi : Block.phis())
        if (Promoted.size() + 1 < MostPhis)
          Promoted.insert(Phi.getOperand(0).getReg());
  for (MachineBasicBlock *Block :
       ReversePostOrderTraversal<MachineFunction *>(&MF))
    if (Common.count(Block) || (InSides && !isInPreamble(*Block)))
      for (const MachineInstr &MI : *Block)
        if (isUniformWork(MI))
          Promoted.insert(MI.getOperand(0).getReg());
  // What somebody cannot read there stays, and with it what needs it.
  auto IsUseless = [&](Register Reg) {
    const auto Row = getRow(*MRI, Reg);
    return !isUniformWork(*MRI->getUniqueVRegDef(Reg)) || !isWorthIt(Reg) ||
           !all_of(Row, [&](Register R) { return Promoted.contains(R); }) ||
           none_of(Row, [&](Register R) { return isUseful(R); });
  };
  const auto DropUseless = [&] {
    while (Promoted.remove_if(IsUseless))
      ;
  };
  DropUseless();
  // Those that others come from had better stay.
  while (Promoted.size() > unsigned(MostRegisters)) {
    Promoted.pop_back();
    DropUseless();
  }
  if (Promoted.size() < LeastPromotions)
    Promoted.clear();
}

/// Uniform registers that nobody names yet.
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

/// The last block in front of \p MI that all lanes run, or its own. The result
/// is the same there: all it comes from is known.
MachineBasicBlock &KGPUUGPRPromote::getCommonBlock(MachineInstr &MI) const {
  const MachineDomTreeNode *Node =
      getAnalysis<MachineDominatorTree>().getNode(MI.getParent());
  while (!Common.count(Node->getBlock()))
    Node = Node->getIDom();
  return *Node->getBlock();
}

/// The most promoted results that are needed at one time. One that other work
/// reads counts up to the end.
unsigned KGPUUGPRPromote::getPressure() const {
  DenseMap<Register, unsigned> Places;
  for (Register Reg : Promoted)
    Places.try_emplace(Reg, Places.size());
  std::vector<unsigned> Ends(Promoted.size() + 1);
  unsigned Live = 0, Most = 0;
  for (Register Reg : Promoted) {
    const MachineBasicBlock &Block =
        getCommonBlock(*MRI->getUniqueVRegDef(Reg));
    size_t End = 0;
    for (MachineInstr &User : MRI->use_nodbg_instructions(Reg)) {
      const auto Next = User.getNumExplicitDefs() == 1
                            ? Places.find(User.getOperand(0).getReg())
                            : Places.end();
      End = std::max<size_t>(End, Next == Places.end() ||
                                          &getCommonBlock(User) != &Block
                                      ? Promoted.size()
                                      : Next->second);
    }
    if (!isPredicate(Reg)) { // which is none of those
      ++Ends[End];
      Most = std::max(Most, ++Live);
    }
    Live -= Ends[Places[Reg]];
  }
  return Most;
}

/// Gives those who can't read the result of \p MI in a uniform register a copy.
void KGPUUGPRPromote::copyForOthers(MachineInstr &MI) const {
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

/// Forgets that the register of \p Reg had better follow those of others.
void KGPUUGPRPromote::breakRow(Register Reg) const {
  SmallPtrSet<MachineInstr *, 2> Wishes;
  for (MachineInstr &User : MRI->use_nodbg_instructions(Reg))
    if (Info::isCombineInstruction(User))
      Wishes.insert(&User);
  for (MachineInstr *Wish : Wishes)
    Wish->eraseFromParent();
  if (KGPURI::getKind(*MRI, Reg) != KGPURI::RegMayVec)
    return;
  const auto Hint = KGPURI::getVectorHint(*MRI, Reg);
  KGPURI::resetRegHint(*MRI, Reg - Hint.Position, Hint.getLength());
}

/// Lets the scalar unit compute \p Reg.
void KGPUUGPRPromote::promote(Register Reg) const {
  MachineInstr &MI = *MRI->getUniqueVRegDef(Reg);
  if (isPredicate(Reg)) {
    Info::setModifierVal(MI, Info::getModifierVal(MI) | Mod::UniformPredicate);
    return;
  }
  if (!isCommon(MI)) {
    MachineBasicBlock &To = getCommonBlock(MI);
    To.splice(To.getFirstTerminator(), MI.getParent(), MI.getIterator());
  }
  breakRow(Reg);
  if (!isReadable(Reg))
    copyForOthers(MI);
  MRI->setRegClass(Reg, MRI->getRegClass(Reg) == &HalfRCRegClass
                            ? &HUGPRCRegClass
                            : &UGPRCRegClass);
}

bool KGPUUGPRPromote::runOnMachineFunction(MachineFunction &MF) {
  TM = &KGPUTargetMachine::get(MF);
  MRI = &MF.getRegInfo();
  Rejected.clear();
  do {
    findCommonBlocks(MF);
    choose(MF, /*InSides=*/true);
  } while (rejectLoops());
  // Never so many that the allocator would have to split or spill some: it
  // would write them inside a side.
  const unsigned Free = countFree(MF);
  if (getPressure() > Free)
    choose(MF, /*InSides=*/false);
  if (getPressure() > Free)
    return false;
  for (Register Reg : Promoted)
    promote(Reg);
  return !Promoted.empty();
}
