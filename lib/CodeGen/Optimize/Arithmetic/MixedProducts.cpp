//===- MixedProducts.cpp - Use half operands in float products ------------===//
//
// Mixed-precision multiply-adds compute in 32 bits, and read some of their
// sources from half registers. They replace products, additions and
// multiply-adds of converted halves:
//
//     %1:fullrc = CVTr %0 (f16 to f32)
//     %4 = FMAD32rrr %2, %1, %3          =>   %4 = MMAD32FHFrrr %2, %0, %3
//
// Each source can be a full or a half register, but not all three can be half
// registers, and the first one only if the second one is, too. Folding a
// conversion only pays if that makes it dead.
//
// These forms exist from the Mk6 on. The Mk5 only has one with two half factors
// and a full addend, and the Mk4 has none. On the Mk5, this pass can also fuse
// products of halves whose result is converted and added to a float.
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
  Register Reg; ///< None for a constant, 1.0 or 0.0.
  unsigned Modifiers;
  bool IsHalf;
};

/// The operands x, y and z of x * y + z. An addition is 1.0 * x + y. A product
/// adds -0.0, which never changes its value.
using Terms = std::array<Source, 3>;

class MixedProducts {
public:
  explicit MixedProducts(MachineFunction &MF)
      : MF(MF), MRI(MF.getRegInfo()), TII(*MF.getSubtarget().getInstrInfo()),
        HasOnlyMad32F16(getTargetFeatureFlag(KF_MAD32F16)) {}
  bool run();

private:
  void collect(const MachineInstr &MI);
  Optional<Terms> getTerms(const MachineInstr &MI) const;
  bool isConstant(Register Reg) const {
    return Reg && KGPUOperandQueries::isConstReg(MRI, Reg);
  }
  bool canReadHalf(const MachineInstr &MI, Register Float) const;
  void rewrite(MachineInstr &MI, const Terms &T) const;

  MachineFunction &MF;
  MachineRegisterInfo &MRI;
  const TargetInstrInfo &TII;
  /// The only form has two half factors and a full addend.
  const bool HasOnlyMad32F16;
  /// The half registers, by the full ones that they are converted to.
  MapVector<Register, Register> Halves;
};

} // namespace

/// Whether \p MI has no modifiers but negated sources and saturation.
static bool hasOnlySignsAndSat(const MachineInstr &MI) {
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
  // An indexed array may be written before the product.
  if (Float.isVirtual() && Half.isVirtual() && !KGPURI::isBound(MRI, Float) &&
      MRI.getRegClass(Half) == &HalfRCRegClass &&
      KGPURI::getKind(MRI, Half) != KGPURI::RegAgg)
    Halves.insert({Float, Half});
}

/// Returns the operands of \p MI, ordered as the hardware needs them. Returns
/// None if there is no form for them, or if no source is a half.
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
  if (HasOnlyMad32F16 && !(T[0].IsHalf && T[2].Reg && hasOnlySignsAndSat(MI)))
    return None;
  return T;
}

/// Whether \p MI can read the half register for each of its uses of \p Float.
bool MixedProducts::canReadHalf(const MachineInstr &MI, Register Float) const {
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
  auto New =
      BuildMI(*MI.getParent(), MI, MI.getDebugLoc(),
              TII.get(HasOnlyMad32F16 ? unsigned(MAD32F16rrr) : getOpcode(T)),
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
                    return !canReadHalf(User, Conversion.first);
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
// Products of halves that are added to floats
//===----------------------------------------------------------------------===//

/// Returns the product of halves that source \p Src of \p Add reads, if it
/// has no other use, or null. Its result is rounded to a half and converted,
/// but may be contracted.
static MachineInstr *getHalfProduct(const MachineInstr &Add, unsigned Src) {
  constexpr uint64_t Signs = Mod::Neg0 | Mod::Neg1;
  const MachineRegisterInfo &MRI = Add.getMF()->getRegInfo();
  const Register Reg = Add.getOperand(1 + Src).getReg();
  MachineInstr *Product = Reg.isVirtual() ? MRI.getVRegDef(Reg) : nullptr;
  return Product && Product->getOpcode() == HFMULrr &&
                 Product->getFlag(MachineInstr::FmContract) &&
                 (KGPUInstrInfo::getModifierVal(*Product) & ~Signs) ==
                     (Mod::Default | Mod::DestConvert) &&
                 Product->getParent() == Add.getParent() &&
                 MRI.hasOneNonDBGUse(Reg) && !KGPURI::isBound(MRI, Reg) &&
                 !KGPUInstrInfo::isConstRegOpd(*Product, Product->getOperand(2))
             ? Product
             : nullptr;
}

static bool fuseHalfProduct(MachineInstr &Add) {
  constexpr uint64_t Signs = Mod::Neg0 | Mod::Neg1;
  const uint64_t Word = KGPUInstrInfo::getModifierVal(Add);
  if (Add.getOpcode() != FADDrr ||
      (Word & ~Signs & ~Mod::Sat.mask()) != Mod::Default)
    return false;
  MachineFunction &MF = *Add.getMF();
  MachineRegisterInfo &MRI = MF.getRegInfo();
  for (unsigned Src : {0, 1}) {
    MachineInstr *Product = getHalfProduct(Add, Src);
    if (!Product)
      continue;
    uint64_t New = KGPUInstrInfo::getModifierVal(*Product) & Signs;
    if (KGPUInstrInfo::getSrcModVal(Add, Src))
      New ^= Mod::Neg0;
    Mod::SrcMod[2].set(New, KGPUInstrInfo::getSrcModVal(Add, !Src));
    for (const MachineOperand *MO :
         {&Product->getOperand(1), &Product->getOperand(2)})
      if (MO->getReg().isVirtual())
        MRI.clearKillFlags(MO->getReg());
    BuildMI(*Add.getParent(), Add, Add.getDebugLoc(),
            MF.getSubtarget().getInstrInfo()->get(MAD32F16rrr),
            Add.getOperand(0).getReg())
        .addReg(Product->getOperand(1).getReg())
        .addReg(Product->getOperand(2).getReg())
        .addReg(Add.getOperand(1 + !Src).getReg())
        .addImm(New | (Word & ~Signs));
    MRI.markUsesInDebugValueAsUndef(Product->getOperand(0).getReg());
    Add.eraseFromParent();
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
