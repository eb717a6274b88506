//===- VectorCopyCSE.cpp - CSE of copies into consecutive registers -------===//
//
// Texture samples and stores need several operands in a register tuple, which
// consists of consecutive registers, and selection usually copies them to a new
// tuple for each instruction. This pass reuses an earlier tuple of the same
// block with the same values, if one of its registers is used right before the
// new copies or later. Needs SSA form.
//
//     %4 = COPY %0                   %4 = COPY %0
//     %5 = COPY %1                   %5 = COPY %1
//     ISTOREg %2, 0, %4, %5    =>    ISTOREg %2, 0, %4, %5
//     %6 = COPY %0                   ISTOREg %2, 8, %4, %5
//     %7 = COPY %1
//     ISTOREg %2, 8, %6, %7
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

/// The copied tuples of a block.
class BlockVectors {
public:
  explicit BlockVectors(MachineBasicBlock &Block)
      : Block(Block), MRI(Block.getParent()->getRegInfo()) {}
  bool share();

private:
  /// The copies that define the registers of a tuple, in their order.
  using VectorCopies = SmallVector<MachineInstr *, 4>;

  VectorCopies getCopies(MachineInstr &Head) const;
  bool areEqual(const VectorCopies &A, const VectorCopies &B) const;
  bool isLiveAt(const VectorCopies &Earlier, const MachineInstr &MI) const;
  void replace(const VectorCopies &Later, const VectorCopies &Earlier);

  MachineBasicBlock &Block;
  MachineRegisterInfo &MRI;
  DenseMap<const MachineInstr *, unsigned> Order;
  /// By getKey.
  DenseMap<uint64_t, SmallVector<VectorCopies, 1>> Known;
};

} // namespace

/// Whether \p MI only copies an immediate, or a register with a single def.
static bool isInvariantCopy(const MachineInstr &MI) {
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

/// Returns the copies to the tuple whose first register \p Head defines, or
/// none unless all of its registers are copied in this block.
BlockVectors::VectorCopies BlockVectors::getCopies(MachineInstr &Head) const {
  if (!isInvariantCopy(Head))
    return {};
  const Register First = Head.getOperand(0).getReg();
  if (!First.isVirtual() || !KGPURI::isMustVec(KGPURI::getKind(MRI, First)))
    return {};
  const KGPURI::VectorHint Hint = KGPURI::getVectorHint(MRI, First);
  if (Hint.Position || !Hint.NumFollowing || Hint.NumFollowing > 3)
    return {};
  VectorCopies Copies;
  for (unsigned I = 0; I != Hint.getLength(); ++I) {
    const Register Reg =
        Register::index2VirtReg(Register::virtReg2Index(First) + I);
    MachineInstr *Copy = MRI.getUniqueVRegDef(Reg);
    if (!Copy || Copy->getParent() != &Block || !isInvariantCopy(*Copy))
      return {};
    Copies.push_back(Copy);
  }
  return Copies;
}

/// A hash of the copied operands. It has 32 bits, so that it never equals the
/// empty and tombstone keys of the map.
static uint64_t getKey(ArrayRef<MachineInstr *> Copies) {
  hash_code Key(Copies.size());
  for (const MachineInstr *Copy : Copies)
    Key = hash_combine(Key, Copy->getOpcode(), Copy->getOperand(1));
  return uint32_t(size_t(Key));
}

bool BlockVectors::areEqual(const VectorCopies &A,
                            const VectorCopies &B) const {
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

/// Whether all copies of \p Earlier precede \p MI, and one of their results is
/// used right before \p MI or later.
bool BlockVectors::isLiveAt(const VectorCopies &Earlier,
                            const MachineInstr &MI) const {
  const auto IsAfter = [&](const MachineInstr *Copy) {
    return Order.lookup(Copy) > Order.lookup(&MI);
  };
  return none_of(Earlier, IsAfter) &&
         any_of(Earlier, [&](const MachineInstr *Copy) {
           return any_of(
               MRI.use_nodbg_instructions(Copy->getOperand(0).getReg()),
               [&](const MachineInstr &User) {
                 return User.getParent() != &Block ||
                        Order.lookup(&User) + 1 >= Order.lookup(&MI);
               });
         });
}

void BlockVectors::replace(const VectorCopies &Later,
                           const VectorCopies &Earlier) {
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
        !getCopies(MI).empty())
      Heads.push_back(&MI);
  if (Heads.size() < 2)
    return false;
  for (const MachineInstr &MI : Block)
    Order[&MI] = Order.size();
  for (MachineInstr *Head : Heads) {
    const VectorCopies Copies = getCopies(*Head);
    const MachineInstr *First = *std::min_element(
        Copies.begin(), Copies.end(), [&](const auto *A, const auto *B) {
          return Order.lookup(A) < Order.lookup(B);
        });
    SmallVectorImpl<VectorCopies> &Alike = Known[getKey(Copies)];
    const auto Earlier = find_if(Alike, [&](const VectorCopies &Other) {
      return areEqual(Copies, Other) && isLiveAt(Other, *First);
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

bool KGPU::reuseVectorCopies(MachineFunction &MF) {
  bool Changed = false;
  for (MachineBasicBlock &Block : MF)
    Changed |= BlockVectors(Block).share();
  return Changed;
}
