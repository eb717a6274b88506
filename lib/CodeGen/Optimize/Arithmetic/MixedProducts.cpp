//===- MixedProducts.cpp - Half and full numbers in one product -----------===//
//
// The hardware has one multiply-addition for each mixture of its three sources.
// The first is a half only when the second is one, too. A conversion goes when
// all its readers can do without it; one that stays would save nothing.
//
// Older chips have one form only: two halves and a full addend.
//
//===----------------------------------------------------------------------===//

#include "Chip/TargetFeatures.h"
#include "CodeGen/Optimize/Arithmetic/PlainInstructions.h"
#include "CodeGen/Optimize/Folds.h"
#include "CodeGen/State/RegisterHints.h"
#include "CodeGen/Target/Instr/Classes/MOVCVTInstrInfo.h"
#include "CodeGen/Target/KGPUInstrInfo.h"
#include "CodeGen/Target/KGPUTargetMachine.h"
#include "CodeGen/Target/ModifierWord.h"
#include "llvm/ADT/MapVector.h"
#include "llvm/CodeGen/MachineFunction.h"
#include "llvm/CodeGen/MachineInstrBuilder.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"
#include "llvm/IR/Constants.h"

using namespace llvm;
using namespace llvm::KGPU;

namespace {

struct Source {
  Register Reg; ///< none for a number
  unsigned Modifiers;
  bool IsHalf;
};

/// What an instruction computes as x * y + z. A sum alone is 1.0 * x + y. A
/// product alone adds -0.0, which changes nothing.
using Terms = std::array<Source, 3>;

class MixedProducts {
public:
  explicit MixedProducts(MachineFunction &MF)
      : MF(MF), MRI(MF.getRegInfo()), TII(*MF.getSubtarget().getInstrInfo()),
        HasOneForm(getTargetFeatureFlag(KF_MAD32F16)) {}
  bool run();

private:
  void collect(const MachineInstr &MI);
  Optional<Terms> getTerms(const MachineInstr &MI) const;
  bool isConstant(Register Reg) const {
    return Reg && KGPUOperandQueries::isConstReg(MRI, Reg);
  }
  bool readsHalf(const MachineInstr &MI, Register Float) const;
  void rewrite(MachineInstr &MI, const Terms &T) const;

  MachineFunction &MF;
  MachineRegisterInfo &MRI;
  const TargetInstrInfo &TII;
  const bool HasOneForm; ///< Two halves and a full addend.
  /// By the floats that they are converted to.
  MapVector<Register, Register> Halves;
};

} // namespace

/// Whether \p MI writes what it computes, or that between 0 and 1.
static bool hasPlainResult(const MachineInstr &MI) {
  constexpr uint64_t Signs = Mod::Neg0 | Mod::Neg1 | Mod::Neg2;
  return (KGPUInstrInfo::getModifierVal(MI) & ~Signs & ~Mod::Sat.mask()) ==
         Mod::Default;
}

void MixedProducts::collect(const MachineInstr &MI) {
  if (MI.getOpcode() != CVTr ||
      MOVCVTInstrInfo::getSrcDataType(MI) != KGPU_DT_F16 ||
      MOVCVTInstrInfo::getDstDataType(MI) != KGPU_DT_F32 || !isPlain(MI))
    return;
  const Register Float = MI.getOperand(0).getReg(),
                 Half = MI.getOperand(1).getReg();
  // An indexed array may change before the product.
  if (Float.isVirtual() && Half.isVirtual() && !KGPURI::isBound(MRI, Float) &&
      MRI.getRegClass(Half) == &HalfRCRegClass &&
      KGPURI::getKind(MRI, Half) != KGPURI::RegAgg)
    Halves.insert({Float, Half});
}

/// With the sources in an order that the hardware has; none if there is none,
/// or no source is a half.
Optional<Terms> MixedProducts::getTerms(const MachineInstr &MI) const {
  const auto Get = [&](unsigned Src) -> Source {
    const Register Reg = MI.getOperand(1 + Src).getReg();
    return {Reg, KGPUInstrInfo::getSrcModVal(MI, Src), Halves.count(Reg) != 0};
  };
  Terms T;
  switch (MI.getOpcode()) {
  case FMAD32rrr:
    T = {Get(0), Get(1), Get(2)};
    break;
  case FMULrr:
    T = {Get(0), Get(1), Source{{}, Mod::Negate, false}};
    if (isConstant(T[1].Reg))
      std::swap(T[0], T[1]);
    break;
  case FADDrr:
    T = {Source{{}, Mod::None, false}, Get(0), Get(1)};
    if (isConstant(T[1].Reg))
      std::swap(T[1], T[2]);
    break;
  default:
    return None;
  }
  if (T[0].IsHalf && !T[1].IsHalf)
    std::swap(T[0], T[1]);
  // No form reads three halves.
  if (T[0].IsHalf)
    T[2].IsHalf = false;
  const bool HasAbsolute = any_of(
      T, [](const Source &S) { return (S.Modifiers & Mod::Absolute) != 0; });
  if (isConstant(T[1].Reg) || HasAbsolute || !(T[1].IsHalf || T[2].IsHalf))
    return None;
  if (HasOneForm && !(T[0].IsHalf && T[2].Reg && hasPlainResult(MI)))
    return None;
  return T;
}

/// Whether \p MI can read the half wherever it reads \p Float.
bool MixedProducts::readsHalf(const MachineInstr &MI, Register Float) const {
  const Optional<Terms> T = getTerms(MI);
  return T && all_of(*T, [&](const Source &S) {
           return S.Reg != Float || S.IsHalf;
         });
}

static unsigned getOpcode(const Terms &T) {
  enum Form { rrr, irr, rri };
  static constexpr unsigned FFH[] = {MMAD32FFHrrr, MMAD32FFHirr, MMAD32FFHrri};
  static constexpr unsigned FHF[] = {MMAD32FHFrrr, MMAD32FHFirr, MMAD32FHFrri};
  static constexpr unsigned FHH[] = {MMAD32FHHrrr, MMAD32FHHirr, MMAD32FHHrri};
  static constexpr unsigned HHF[] = {MMAD32HHFrrr, MMAD32HHFirr, MMAD32HHFrri};
  const Form F = !T[0].Reg ? irr : !T[2].Reg ? rri : rrr;
  if (!T[1].IsHalf)
    return FFH[F];
  return T[0].IsHalf ? HHF[F] : T[2].IsHalf ? FHH[F] : FHF[F];
}

void MixedProducts::rewrite(MachineInstr &MI, const Terms &T) const {
  uint64_t Word = KGPUInstrInfo::getModifierVal(MI);
  auto New = BuildMI(*MI.getParent(), MI, MI.getDebugLoc(),
                     TII.get(HasOneForm ? unsigned(MAD32F16rrr) : getOpcode(T)),
                     MI.getOperand(0).getReg());
  for (unsigned Src : {0, 1, 2}) {
    const Source &S = T[Src];
    Mod::SrcMod[Src].set(Word, S.Modifiers);
    const Register Reg = S.IsHalf ? Halves.lookup(S.Reg) : S.Reg;
    if (!Reg) {
      New.addFPImm(ConstantFP::get(MF.getFunction().getContext(),
                                   APFloat(Src ? 0.f : 1.f)));
      continue;
    }
    if (Reg.isVirtual())
      MRI.clearKillFlags(Reg);
    New.addReg(Reg);
  }
  New.addImm(Word);
  MI.eraseFromParent();
}

bool MixedProducts::run() {
  for (const MachineBasicBlock &Block : MF)
    for (const MachineInstr &MI : Block)
      collect(MI);
  Halves.remove_if([&](const std::pair<Register, Register> &Conversion) {
    return any_of(MRI.use_nodbg_instructions(Conversion.first),
                  [&](const MachineInstr &User) {
                    return !readsHalf(User, Conversion.first);
                  });
  });
  if (Halves.empty())
    return false;
  for (MachineBasicBlock &Block : MF)
    for (MachineInstr &MI : make_early_inc_range(Block))
      if (const Optional<Terms> T = getTerms(MI))
        rewrite(MI, *T);
  return true;
}

//===----------------------------------------------------------------------===//
// Products of halves that are added to a float
//===----------------------------------------------------------------------===//

/// The product of halves that \p Sum alone reads from its source \p Src. It
/// converts its result, which is rounded to a half before.
static MachineInstr *getHalfProduct(const MachineInstr &Sum, unsigned Src) {
  constexpr uint64_t Signs = Mod::Neg0 | Mod::Neg1;
  const MachineRegisterInfo &MRI = Sum.getMF()->getRegInfo();
  const Register Reg = Sum.getOperand(1 + Src).getReg();
  MachineInstr *Product = Reg.isVirtual() ? MRI.getVRegDef(Reg) : nullptr;
  return Product && Product->getOpcode() == HFMULrr &&
                 Product->getFlag(MachineInstr::FmContract) &&
                 (KGPUInstrInfo::getModifierVal(*Product) & ~Signs) ==
                     (Mod::Default | Mod::DestConvert) &&
                 Product->getParent() == Sum.getParent() &&
                 MRI.hasOneNonDBGUse(Reg) && !KGPURI::isBound(MRI, Reg) &&
                 !KGPUInstrInfo::isConstRegOpd(*Product, Product->getOperand(2))
             ? Product
             : nullptr;
}

static bool fuseHalfProduct(MachineInstr &Sum) {
  constexpr uint64_t Signs = Mod::Neg0 | Mod::Neg1;
  const uint64_t Word = KGPUInstrInfo::getModifierVal(Sum);
  if (Sum.getOpcode() != FADDrr ||
      (Word & ~Signs & ~Mod::Sat.mask()) != Mod::Default)
    return false;
  MachineFunction &MF = *Sum.getMF();
  MachineRegisterInfo &MRI = MF.getRegInfo();
  for (unsigned Src : {0, 1}) {
    MachineInstr *Product = getHalfProduct(Sum, Src);
    if (!Product)
      continue;
    uint64_t New = KGPUInstrInfo::getModifierVal(*Product) & Signs;
    if (KGPUInstrInfo::getSrcModVal(Sum, Src))
      New ^= Mod::Neg0;
    Mod::SrcMod[2].set(New, KGPUInstrInfo::getSrcModVal(Sum, !Src));
    for (const MachineOperand *MO :
         {&Product->getOperand(1), &Product->getOperand(2)})
      if (MO->getReg().isVirtual())
        MRI.clearKillFlags(MO->getReg());
    BuildMI(*Sum.getParent(), Sum, Sum.getDebugLoc(),
            MF.getSubtarget().getInstrInfo()->get(MAD32F16rrr),
            Sum.getOperand(0).getReg())
        .addReg(Product->getOperand(1).getReg())
        .addReg(Product->getOperand(2).getReg())
        .addReg(Sum.getOperand(1 + !Src).getReg())
        .addImm(New | (Word & ~Signs));
    MRI.markUsesInDebugValueAsUndef(Product->getOperand(0).getReg());
    Sum.eraseFromParent();
    Product->eraseFromParent();
    return true;
  }
  return false;
}

static bool fuseHalfProducts(MachineFunction &MF) {
  bool Changed = false;
  for (MachineBasicBlock &Block : MF)
    for (MachineInstr &MI : make_early_inc_range(Block))
      Changed |= fuseHalfProduct(MI);
  return Changed;
}

bool KGPU::foldMixedProducts(MachineFunction &MF) {
  const CompileOptions &Options = KGPUTargetMachine::get(MF).CompileOpts;
  if (!getTargetFeatureFlag(KF_MAD32F16))
    return Options.MixedPrecisionMad32 && MixedProducts(MF).run();
  const bool Changed = Options.EnableMadOpt && fuseHalfProducts(MF);
  return MixedProducts(MF).run() || Changed;
}
