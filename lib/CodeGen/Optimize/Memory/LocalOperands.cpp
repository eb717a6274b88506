//===- LocalOperands.cpp - Local memory as operands of arithmetic ---------===//
//
// Folds loads from local memory into arithmetic, which can read an element of
// local memory that is the same for all lanes (a broadcast). The address
// register a0 contains the index of the element, or of an element up to 255
// before it:
//
//   r0.x: address in bytes               hr0.x: r0.x / 4
//   ldl r1.x, l[r0.x]               =>   mova a0, hr0.x
//   add.s r2.x, r1.x, r3.x               add.s r2.x, l<a0>, r3.x
//
// If a user can't have such an operand, a move can replace the load and read
// the element in the same way.
//
// Writing the address register takes more issue slots than a load. So the pass
// only folds loads if an attribute of the variable or the option
// enable-lm-broadcast requests that. The work-groups and the local memory of
// the kernel must not be too large. If the attribute can't be obeyed, the pass
// may report an error.
//
//===----------------------------------------------------------------------===//

#include "Chip/TargetFeatures.h"
#include "CodeGen/Optimize/Copies/IndexedOperands.h"
#include "CodeGen/Optimize/Folds.h"
#include "CodeGen/State/RegisterHints.h"
#include "CodeGen/Target/KGPUInstrInfo.h"
#include "CodeGen/Target/KGPUTargetMachine.h"
#include "CodeGen/Target/ModifierWord.h"
#include "IR/AddressSpaces.h"
#include "IR/KernelQueries.h"
#include "IR/Metadata/LocalBroadcast.h"
#include "llvm/ADT/MapVector.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/CodeGen/MachineFunction.h"
#include "llvm/CodeGen/MachineInstrBuilder.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"
#include "llvm/IR/Module.h"
#include "llvm/Support/CommandLine.h"

using namespace llvm;
using namespace llvm::KGPU;

static cl::opt<bool> FoldAll("enable-lm-broadcast", cl::init(false), cl::Hidden,
                             cl::desc("Enable LM broadcast"));
static cl::opt<bool> NoRelative("disable-relative-lm-broadcast",
                                cl::init(false), cl::Hidden,
                                cl::desc("Disable relative LM broadcast"));
static cl::opt<bool> UseMoves("enable-move-lm-broadcast", cl::init(true),
                              cl::Hidden,
                              cl::desc("Enable MOV for LM broadcast"));

namespace {

/// An element of local memory whose address is uniform.
struct UniformElement {
  Register Base; ///< None if the address is constant.
  int64_t Index; ///< In elements, from the base.
  bool IsHalf;
};

class LocalOperands {
public:
  explicit LocalOperands(MachineFunction &MF)
      : MF(MF), MRI(MF.getRegInfo()), TM(KGPUTargetMachine::get(MF)),
        TII(*MF.getSubtarget().getInstrInfo()) {}
  bool run();

private:
  bool fold(MachineInstr &Load);
  Optional<UniformElement> getElement(const MachineInstr &Load) const;
  void addElement(const UniformElement &E, MachineInstr &User,
                  MachineInstrBuilder &New);
  void foldIntoUser(const UniformElement &E, MachineInstr &User, unsigned Src);
  void replaceWithMove(const UniformElement &E, MachineInstr &Load);
  Register emit(MachineInstr &Before, unsigned Opcode,
                const TargetRegisterClass &RC, Register From, int64_t Number);

  MachineFunction &MF;
  MachineRegisterInfo &MRI;
  KGPUTargetMachine &TM;
  const TargetInstrInfo &TII;
};

} // namespace

/// Returns None if the address may be divergent, or isn't a multiple of the
/// size.
Optional<UniformElement>
LocalOperands::getElement(const MachineInstr &Load) const {
  if (!InstrKind(Load).is(FLOADl, ILOADl, HFLOADl, HILOADl) ||
      !Load.getOperand(1).isReg() || !Load.getOperand(1).getReg().isVirtual() ||
      !Load.getOperand(2).isImm())
    return None;
  UniformElement E{Load.getOperand(1).getReg(), Load.getOperand(2).getImm(),
                   KGPUInstrInfo::isHalfDstInstr(Load)};
  const MachineInstr *Address = MRI.getVRegDef(E.Base);
  if (Address && Address->getOpcode() == IMOVri) {
    const MachineOperand &Start = Address->getOperand(1);
    const auto *G = Start.isGlobal()
                        ? dyn_cast<GlobalVariable>(Start.getGlobal())
                        : nullptr;
    const unsigned Known = G ? TM.Records.getLocalAddr(*G) : ~0u;
    if (!Start.isImm() && Known == ~0u)
      return None;
    E.Index += Start.isImm() ? Start.getImm() : Known + Start.getOffset();
    E.Base = Register();
  } else if (!Address ||
             !(Mod::Uniformity.get(KGPUInstrInfo::getModifierVal(*Address)) |
               Mod::Uniformity.get(KGPUInstrInfo::getModifierVal(Load)))) {
    return None;
  }
  const unsigned Size = E.IsHalf ? 2 : 4;
  if (E.Index < 0 || E.Index % Size)
    return None;
  E.Index /= Size;
  return E;
}

/// Whether \p User would load the same value as \p Load: both are in one
/// block, without stores, calls and synchronisation in between.
static bool isUnchanged(const MachineInstr &Load, const MachineInstr &User) {
  return Load.getParent() == User.getParent() &&
         none_of(make_range(std::next(Load.getIterator()), User.getIterator()),
                 [](const MachineInstr &MI) {
                   return MI.mayStore() || MI.isCall() ||
                          MI.hasUnmodeledSideEffects() ||
                          KGPUInstrInfo::getInstrClass(MI) == KIC_SYNC;
                 });
}

/// Whether the address register is dead before \p MI, so that it can be
/// written.
static bool isAddressRegisterDead(const MachineInstr &MI) {
  for (const MachineInstr &Next : make_range(
           MachineBasicBlock::const_iterator(MI), MI.getParent()->end())) {
    if (Next.readsRegister(HW_A0))
      return false;
    if (Next.definesRegister(HW_A0))
      return true;
  }
  return true;
}

Register LocalOperands::emit(MachineInstr &Before, unsigned Opcode,
                             const TargetRegisterClass &RC, Register From,
                             int64_t Number) {
  const Register Result = MRI.createVirtualRegister(&RC);
  auto New = BuildMI(*Before.getParent(), Before, Before.getDebugLoc(),
                     TII.get(Opcode), Result);
  if (From)
    New.addReg(From);
  New.addImm(Number).addImm(Mod::Default);
  return Result;
}

/// Writes the index of \p E to the address register before \p New, and adds
/// the element to the operands of \p New, which precedes \p User.
void LocalOperands::addElement(const UniformElement &E, MachineInstr &User,
                               MachineInstrBuilder &New) {
  constexpr int64_t MaxOffset = 255; ///< A mask: the offset has 8 bits.
  MachineInstr &At = *New;
  Register Number;
  if (E.Base) {
    MRI.clearKillFlags(E.Base);
    Register Full = emit(At, ISHRri, FullRCRegClass, E.Base, E.IsHalf ? 1 : 2);
    if (E.Index & ~MaxOffset)
      Full = emit(At, IADDri, FullRCRegClass, Full, E.Index & ~MaxOffset);
    Number = emit(At, CVTr, HalfRCRegClass, Full,
                  MOVCVTInstrInfo::getCVTTypes(KGPU_DT_U32, KGPU_DT_U16));
  } else {
    // Adjacent elements have the same index, which CSE can share.
    Number =
        emit(At, HIMOVri, HalfRCRegClass, Register(), E.Index & ~MaxOffset);
  }
  BuildMI(*At.getParent(), At, At.getDebugLoc(), TII.get(IMOVAr), HW_A0)
      .addReg(Number)
      .addImm(Mod::Default);
  New.addReg(HW_A0).addImm(E.Index & MaxOffset);
}

static uint64_t getElementWord(uint64_t Word, bool IsHalf) {
  Mod::ImmFull.set(Word, !IsHalf);
  return Word;
}

void LocalOperands::foldIntoUser(const UniformElement &E, MachineInstr &User,
                                 unsigned Src) {
  auto New = BuildMI(*User.getParent(), User, User.getDebugLoc(),
                     TII.get(getIndexedOpcode(User, Src, 'l')));
  New->setFlags(User.getFlags());
  const unsigned Last = User.getNumExplicitOperands() - 1;
  for (unsigned I = 0; I != Last; ++I)
    if (I == 1 + Src)
      addElement(E, User, New);
    else
      New.add(User.getOperand(I));
  New.addImm(getElementWord(KGPUInstrInfo::getModifierVal(User), E.IsHalf));
  User.eraseFromParent();
}

void LocalOperands::replaceWithMove(const UniformElement &E,
                                    MachineInstr &Load) {
  const unsigned Opcode = Load.getOpcode() == FLOADl    ? FMOVrl
                          : Load.getOpcode() == ILOADl  ? IMOVrl
                          : Load.getOpcode() == HFLOADl ? HFMOVrl
                                                        : HIMOVrl;
  auto New = BuildMI(*Load.getParent(), Load, Load.getDebugLoc(),
                     TII.get(Opcode), Load.getOperand(0).getReg());
  addElement(E, Load, New);
  New.addImm(getElementWord(Mod::Default, E.IsHalf));
}

/// Returns the attribute of the variable, which the load has as a modifier.
static uint64_t getRequest(const MachineInstr &Load) {
  return KGPUInstrInfo::getModifierVal(Load) & Mod::BroadcastClass.mask();
}

bool LocalOperands::fold(MachineInstr &Load) {
  constexpr unsigned MaxUsers = 8;
  const uint64_t Request = getRequest(Load);
  const Optional<UniformElement> E = getElement(Load);
  if (!E || (Request != Mod::AlwaysBroadcast && !FoldAll) ||
      Request == Mod::NeverBroadcast)
    return false;
  const Register Value = Load.getOperand(0).getReg();
  if (!Value.isVirtual() || KGPURI::getKind(MRI, Value) != KGPURI::RegNone)
    return false;
  SmallVector<std::pair<MachineInstr *, unsigned>, MaxUsers> Users;
  bool CanFold = true;
  for (const MachineOperand &Use : MRI.use_nodbg_operands(Value)) {
    MachineInstr &User = *const_cast<MachineInstr *>(Use.getParent());
    const unsigned Src = User.getOperandNo(&Use) - 1;
    CanFold = CanFold && Users.size() != MaxUsers &&
              getIndexedOpcode(User, Src, 'l') && isUnchanged(Load, User) &&
              isAddressRegisterDead(User) &&
              none_of(Users, [&](const auto &R) { return R.first == &User; });
    if (!CanFold)
      break;
    Users.push_back({&User, Src});
  }
  if (CanFold)
    for (const auto &[User, Src] : Users)
      foldIntoUser(*E, *User, Src);
  else if (UseMoves && isAddressRegisterDead(Load))
    replaceWithMove(*E, Load);
  else
    return false;
  MRI.markUsesInDebugValueAsUndef(Value);
  Load.eraseFromParent();
  return true;
}

bool LocalOperands::run() {
  bool Changed = false;
  for (MachineBasicBlock &Block : MF) {
    // Folding replaces the users of the loads, which would invalidate
    // iterators.
    SmallVector<MachineInstr *, 8> Loads;
    for (MachineInstr &MI : Block)
      if (KGPUInstrInfo::getMemType(MI) == MEM_LOCAL &&
          KGPUInstrInfo::isLoadInstruction(MI))
        Loads.push_back(&MI);
    for (MachineInstr *Load : Loads)
      Changed |= fold(*Load);
  }
  if (Changed) {
    MF.getFunction().getParent()->getOrInsertNamedMetadata(
        "kgpu.has.local.memory.broadcast");
    TM.Functions.note(MF.getFunction(), FuncSpmlMode);
  }
  return Changed;
}

/// Whether all local memory of a kernel is its own variables. Kernels with
/// pointers to local memory as arguments can't use broadcasts.
static bool hasOnlyLocalVariables(const Function &F) {
  return isOpenclKernelFunction(F) && none_of(F.args(), [](const Argument &A) {
           return A.getType()->isPointerTy() &&
                  A.getType()->getPointerAddressSpace() == LOCAL_ADDR_SPACE;
         });
}

/// Whether the work-groups are small enough for broadcasts.
static bool hasSmallGroups(const MachineFunction &MF) {
  constexpr unsigned MaxBytes = 16384, MaxWorkItems = 512;
  const KGPUTargetMachine &TM = KGPUTargetMachine::get(MF);
  const auto [X, Y, Z] = TM.Kernels.get_reqd_work_group_size(MF);
  return TM.Kernels.get_total_local_size(MF.getName()) <= MaxBytes &&
         uint64_t(X) * Y * Z <= MaxWorkItems;
}

/// Returns the number of loads of each variable whose attribute requires that
/// they are folded.
static MapVector<const Value *, unsigned>
countRequiredFolds(const MachineFunction &MF) {
  MapVector<const Value *, unsigned> Loads;
  for (const MachineBasicBlock &Block : MF)
    for (const MachineInstr &MI : Block)
      if (KGPUInstrInfo::isLoadInstruction(MI) && !MI.memoperands_empty() &&
          getRequest(MI) == Mod::AlwaysBroadcast)
        ++Loads[getUnderlyingObject((*MI.memoperands_begin())->getValue(), 0)];
  return Loads;
}

bool KGPU::foldLocalOperands(MachineFunction &MF) {
  const Function &F = MF.getFunction();
  if (!getTargetFeatureFlag(KF_SUPPORTS_LOCAL_MEMORY_CONTROL) || NoRelative ||
      !hasOnlyLocalVariables(F))
    return false;
  const bool IsSmall = hasSmallGroups(MF);
  // Without optimisation, addresses aren't known to be uniform, so that the
  // attribute can't be enforced.
  if (MF.getTarget().getOptLevel() == CodeGenOpt::None ||
      getLocalBroadcasts(*F.getParent()).empty())
    return IsSmall && LocalOperands(MF).run();
  const auto Before = countRequiredFolds(MF);
  const bool Changed = IsSmall && LocalOperands(MF).run();
  const auto After = countRequiredFolds(MF);
  for (const auto &[Variable, Count] : Before)
    if (After.lookup(Variable) == Count)
      F.getContext().emitError(
          "The local variable '" + Variable->getName() +
          "' can't be broadcast: " +
          (IsSmall
               ? "its work-items never read the same element of 16 or 32 bits"
               : "its kernel has more than 512 work-items in a group, or 16 KB "
                 "of local memory"));
  return Changed;
}
