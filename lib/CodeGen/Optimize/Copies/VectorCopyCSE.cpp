//===- VectorCopyCSE.cpp - Registers in a row that are there already ------===//
//
// Samples and stores want their operands in registers that follow each other,
// and each brings its own copies there. Those of an earlier one do as well
// while somebody still needs them: then no value lives longer than before.
//
//===----------------------------------------------------------------------===//

#include "CodeGen/Optimize/Folds.h"
#include "CodeGen/State/RegisterHints.h"
#include "CodeGen/Target/KGPUInstrInfo.h"
#include "CodeGen/Target/ModifierWord.h"
#include "llvm/CodeGen/MachineFunction.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"

using namespace llvm;
using namespace llvm::KGPU;

namespace {

/// What one block brings into rows.
class BlockVectors {
public:
  explicit BlockVectors(MachineBasicBlock &Block)
      : Block(Block), MRI(Block.getParent()->getRegInfo()) {}
  bool share();

private:
  using Row = SmallVector<MachineInstr *, 4>;

  Row getRow(MachineInstr &Head) const;
  bool areEqual(const Row &A, const Row &B) const;
  bool livesUpTo(const Row &Earlier, const MachineInstr &MI) const;
  void replace(const Row &Later, const Row &Earlier);

  MachineBasicBlock &Block;
  MachineRegisterInfo &MRI;
  DenseMap<const MachineInstr *, unsigned> Places;
  /// By what they bring.
  DenseMap<uint64_t, SmallVector<Row, 1>> Known;
};

} // namespace

/// Whether \p MI only brings something that never changes to its register.
static bool isCopyOfSteady(const MachineInstr &MI) {
  const MachineRegisterInfo &MRI = MI.getMF()->getRegInfo();
  if (!MI.isCopy() && !(InstrKind(MI).is(IMOVri, FMOVri, HIMOVri, HFMOVri) &&
                        KGPUInstrInfo::getModifierVal(MI) == Mod::Default))
    return false;
  const MachineOperand &From = MI.getOperand(1);
  return !From.isReg() ||
         (!From.isUndef() && From.getReg().isVirtual() &&
          MRI.hasOneDef(From.getReg()) &&
          KGPURI::getKind(MRI, From.getReg()) != KGPURI::RegAgg);
}

/// The copies of the whole row that \p Head begins; empty if they are not all
/// copies of this block.
BlockVectors::Row BlockVectors::getRow(MachineInstr &Head) const {
  if (!isCopyOfSteady(Head))
    return {};
  const Register First = Head.getOperand(0).getReg();
  if (!First.isVirtual() || !KGPURI::isMustVec(KGPURI::getKind(MRI, First)))
    return {};
  const KGPURI::VectorHint Hint = KGPURI::getVectorHint(MRI, First);
  if (Hint.Position || !Hint.NumFollowing || Hint.NumFollowing > 3)
    return {};
  Row Copies;
  for (unsigned I = 0; I != Hint.getLength(); ++I) {
    const Register Reg =
        Register::index2VirtReg(Register::virtReg2Index(First) + I);
    MachineInstr *Copy = MRI.getUniqueVRegDef(Reg);
    if (!Copy || Copy->getParent() != &Block || !isCopyOfSteady(*Copy))
      return {};
    Copies.push_back(Copy);
  }
  return Copies;
}

/// Equal for rows that are. In 32 bits, since the table needs two longer
/// numbers for itself.
static uint64_t getKey(ArrayRef<MachineInstr *> Copies) {
  hash_code Key(Copies.size());
  for (const MachineInstr *Copy : Copies)
    Key = hash_combine(Key, Copy->getOpcode(), Copy->getOperand(1));
  return uint32_t(size_t(Key));
}

bool BlockVectors::areEqual(const Row &A, const Row &B) const {
  return A.size() == B.size() && all_of(zip(A, B), [&](const auto &Pair) {
           const auto [X, Y] = Pair;
           const Register To = X->getOperand(0).getReg(),
                          Same = Y->getOperand(0).getReg();
           return X->getOpcode() == Y->getOpcode() &&
                  X->getOperand(1).isIdenticalTo(Y->getOperand(1)) &&
                  MRI.getRegClass(To) == MRI.getRegClass(Same) &&
                  MRI.getRegAllocationHint(To) ==
                      MRI.getRegAllocationHint(Same);
         });
}

/// Whether \p Earlier is whole in front of \p MI, and a register of it lives up
/// to there in any case.
bool BlockVectors::livesUpTo(const Row &Earlier, const MachineInstr &MI) const {
  const auto IsBehind = [&](const MachineInstr *Copy) {
    return Places.lookup(Copy) > Places.lookup(&MI);
  };
  return none_of(Earlier, IsBehind) &&
         any_of(Earlier, [&](const MachineInstr *Copy) {
           return any_of(
               MRI.use_nodbg_instructions(Copy->getOperand(0).getReg()),
               [&](const MachineInstr &User) {
                 return User.getParent() != &Block ||
                        Places.lookup(&User) + 1 >= Places.lookup(&MI);
               });
         });
}

void BlockVectors::replace(const Row &Later, const Row &Earlier) {
  for (const auto &[From, To] : zip(Later, Earlier)) {
    const Register Same = To->getOperand(0).getReg();
    MRI.clearKillFlags(Same);
    MRI.replaceRegWith(From->getOperand(0).getReg(), Same);
    From->eraseFromParent();
  }
}

bool BlockVectors::share() {
  bool Changed = false;
  SmallVector<MachineInstr *, 16> Heads;
  for (MachineInstr &MI : Block)
    if (MI.getNumOperands() > 1 && MI.getOperand(0).isReg() &&
        !getRow(MI).empty())
      Heads.push_back(&MI);
  if (Heads.size() < 2)
    return false;
  for (const MachineInstr &MI : Block)
    Places[&MI] = Places.size();
  for (MachineInstr *Head : Heads) {
    const Row Copies = getRow(*Head);
    const MachineInstr *First = *std::min_element(
        Copies.begin(), Copies.end(), [&](const auto *A, const auto *B) {
          return Places.lookup(A) < Places.lookup(B);
        });
    SmallVectorImpl<Row> &Alike = Known[getKey(Copies)];
    const auto Earlier = find_if(Alike, [&](const Row &Other) {
      return areEqual(Copies, Other) && livesUpTo(Other, *First);
    });
    if (Earlier == Alike.end()) {
      Alike.push_back(Copies);
      continue;
    }
    replace(Copies, *Earlier);
    Changed = true;
  }
  return Changed;
}

bool KGPU::shareEqualVectors(MachineFunction &MF) {
  bool Changed = false;
  for (MachineBasicBlock &Block : MF)
    Changed |= BlockVectors(Block).share();
  return Changed;
}
