//===- ConversionChains.cpp - Combine integer conversions and masks -------===//
//
// A chain of truncations, extensions and masks usually keeps some low bits of
// its first source, and fills the upper ones with zeros or copies of the sign.
// Often a single instruction can do that:
//
//     %1:halfrc = CVTr %0 (u32 to u16)
//     %2:halfrc = HANDri %1, 255
//     %3:fullrc = CVTr %2 (u16 to u32)   =>   %3:fullrc = ANDri %0, 255
//
// If the known bits of the source show that it is already extended, the chain
// can become a copy, or a conversion that only changes the width. The mask 255
// in a half register can be omitted if all users read only the low byte.
//
//===----------------------------------------------------------------------===//

#include "CodeGen/Optimize/Arithmetic/PlainInstructions.h"
#include "CodeGen/Optimize/Copies/MovesToCopies.h"
#include "CodeGen/Optimize/Folds.h"
#include "CodeGen/Optimize/LoadedBytes.h"
#include "CodeGen/State/RegisterHints.h"
#include "CodeGen/Target/Instr/Classes/MOVCVTInstrInfo.h"
#include "CodeGen/Values/KnownValues.h"
#include "Support/RegisteredOption.h"
#include "llvm/CodeGen/MachineFunction.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"
#include "llvm/Support/CommandLine.h"

using namespace llvm;
using namespace llvm::KGPU;

static cl::opt<bool> CombineConversions(
    "join-conversions", cl::init(true), cl::Hidden,
    cl::desc("Join conversions and masks of integers in a row"));

namespace {

/// The low bits of a register, zero- or sign-extended.
struct Extension {
  unsigned Bits;
  bool IsSigned;
};

/// Instructions that together only extend the low bits of \c Source.
struct Chain {
  Register Source;
  Extension Result;
  unsigned Length; ///< The number of instructions besides copies.
};

struct Operation {
  unsigned Opcode;
  int64_t Operand; ///< The operand after the source.
};

class ChainCombiner {
public:
  explicit ChainCombiner(MachineFunction &MF) : MF(MF), MRI(MF.getRegInfo()) {}
  bool combine(MachineInstr &MI);

private:
  unsigned getWidth(const MachineOperand &MO) const;
  Optional<Extension> getExtension(const MachineInstr &MI) const;
  bool isExtended(const Chain &R);
  MachineInstr *getDef(Register Reg) const;
  bool replace(MachineInstr &MI, const Chain &R);

  MachineFunction &MF;
  MachineRegisterInfo &MRI;
  Optional<KnownValues> Known; ///< Computed on demand.
};

} // namespace

/// Returns 32 or 16 for a general register, and 0 for other operands.
unsigned ChainCombiner::getWidth(const MachineOperand &MO) const {
  if (!MO.isReg() || !MO.getReg().isVirtual() || MO.getSubReg())
    return 0;
  const TargetRegisterClass *RC = MRI.getRegClass(MO.getReg());
  if (RC == &FullRCRegClass)
    return 32;
  // Bytes occupy a half register.
  return RC == &HalfRCRegClass || RC == &ByteRCRegClass ? 16 : 0;
}

/// Returns how \p MI extends its first source, or None if it does anything
/// else.
Optional<Extension> ChainCombiner::getExtension(const MachineInstr &MI) const {
  if (MI.getNumExplicitDefs() != 1 || MI.getNumOperands() < 2)
    return None;
  const unsigned To = getWidth(MI.getOperand(0)),
                 From = getWidth(MI.getOperand(1));
  if (!To || !From)
    return None;
  if (MI.isCopy())
    return To == From ? Optional<Extension>({To, false}) : None;
  if (!isPlain(MI))
    return None;
  if (InstrKind(MI).is(ANDri, HANDri) && MI.getOperand(2).isImm()) {
    const uint64_t Mask =
        MI.getOperand(2).getImm() & maskTrailingOnes<uint64_t>(To);
    return To == From && isMask_64(Mask)
               ? Optional<Extension>({countTrailingOnes(Mask), false})
               : None;
  }
  if (!MOVCVTInstrInfo::isIntCVTInstr(MI))
    return None;
  switch (MOVCVTInstrInfo::getSrcDataType(MI)) {
  case KGPU_DT_S8_16:
  case KGPU_DT_S8_32:
    return To == From ? Optional<Extension>({8, true}) : None;
  case KGPU_DT_S16:
    return Extension{16, true};
  default:
    return Extension{std::min(From, To), false};
  }
}

/// Returns the single extension that has the effect of both extensions, or
/// None. The result of \p Second has \p Width bits.
static Optional<Extension> compose(Extension First, Extension Second,
                                   unsigned Width) {
  if (Second.Bits <= First.Bits)
    return Second;
  // Only some of the upper bits would be copies of the sign.
  if (First.IsSigned && !Second.IsSigned && Second.Bits != Width)
    return None;
  return First;
}

/// Whether the source already equals the result of the chain. A single mask is
/// hardly ever redundant, so that its known bits aren't computed, unless it
/// extracts a byte from a half register: selection doesn't know whether the
/// upper half of that is 0.
bool ChainCombiner::isExtended(const Chain &R) {
  const auto [Bits, IsSigned] = R.Result;
  const unsigned Width = MRI.getRegClass(R.Source) == &FullRCRegClass ? 32 : 16;
  const bool TakesByte = Bits == 8 && !IsSigned && Width == 16;
  if (Bits >= Width || (R.Length < 2 && !TakesByte))
    return Bits >= Width;
  if (!Known)
    Known.emplace(MF);
  const KnownBits Value = Known->get(R.Source, Width);
  return IsSigned ? Value.countMinSignBits() > Width - Bits
                  : Value.countMinLeadingZeros() >= Width - Bits;
}

/// Returns a single instruction that extends a register of \p From bits to
/// \p To bits as \p E says. \p IsExtended means that it only has to change
/// the width.
static Optional<Operation> findOperation(unsigned From, unsigned To,
                                         Extension E, bool IsExtended) {
  constexpr auto Convert = [](KGPU_DATA_TYPE Src, KGPU_DATA_TYPE Dst) {
    return Operation{CVTr, MOVCVTInstrInfo::getCVTTypes(Src, Dst)};
  };
  if (From != To) {
    if (!IsExtended && E.Bits != 16)
      return None;
    return From == 32   ? Convert(KGPU_DT_S32, KGPU_DT_S16)
           : E.IsSigned ? Convert(KGPU_DT_S16, KGPU_DT_S32)
                        : Convert(KGPU_DT_U16, KGPU_DT_U32);
  }
  if (E.IsSigned && E.Bits == 8)
    return To == 32 ? Convert(KGPU_DT_S8_32, KGPU_DT_S32)
                    : Convert(KGPU_DT_S8_16, KGPU_DT_S16);
  if (!E.IsSigned && E.Bits <= AluImmBits)
    return Operation{To == 32 ? ANDri : HANDri,
                     maskTrailingOnes<unsigned>(E.Bits)};
  return None;
}

/// Returns the only def of \p Reg, or null. Indexed arrays may have others.
MachineInstr *ChainCombiner::getDef(Register Reg) const {
  return KGPURI::getKind(MRI, Reg) == KGPURI::RegAgg
             ? nullptr
             : MRI.getUniqueVRegDef(Reg);
}

/// Makes \p MI, the last instruction of the chain, independent of the others.
bool ChainCombiner::replace(MachineInstr &MI, const Chain &R) {
  const unsigned To = getWidth(MI.getOperand(0)),
                 From = MRI.getRegClass(R.Source) == &FullRCRegClass ? 32 : 16;
  const bool IsExtended = isExtended(R);
  if (From == To && IsExtended) {
    turnIntoCopy(MI);
  } else {
    const auto Single = findOperation(From, To, R.Result, IsExtended);
    if (R.Length < 2 || !Single)
      return false;
    MI.setDesc(MF.getSubtarget().getInstrInfo()->get(Single->Opcode));
    MI.getOperand(2).setImm(Single->Operand);
  }
  MI.getOperand(1).setReg(R.Source);
  MRI.clearKillFlags(R.Source);
  return true;
}

bool ChainCombiner::combine(MachineInstr &MI) {
  Optional<Extension> Result = MI.isCopy() ? None : getExtension(MI);
  if (!Result)
    return false;
  const Register Last = MI.getOperand(0).getReg();
  const unsigned Width = getWidth(MI.getOperand(0));
  const bool IsByte = Width == 16 && !MRI.use_nodbg_empty(Last) &&
                      all_of(MRI.use_nodbg_operands(Last), readsLowByte);
  SmallVector<Chain, 4> Chains;
  const MachineInstr *First = &MI;
  for (unsigned Length = 1; Result;) {
    // The users ignore the upper byte.
    if (IsByte && Result->Bits >= 8)
      Result = Extension{Width, false};
    const Register Source = First->getOperand(1).getReg();
    First = getDef(Source);
    if (!First)
      break;
    Chains.push_back({Source, *Result, Length});
    const Optional<Extension> Before =
        MRI.hasOneNonDBGUse(Source) ? getExtension(*First) : None;
    Result = Before ? compose(*Before, *Result, Width) : None;
    Length += !First->isCopy();
  }
  if (none_of(reverse(Chains), [&](const Chain &R) { return replace(MI, R); }))
    return false;
  if (IsByte && Known)
    Known->forget(Last);
  return true;
}

bool KGPU::combineConversions(MachineFunction &MF) {
  if (!CombineConversions || getRegisteredOption<bool>("disable-cvtopt"))
    return false;
  ChainCombiner C(MF);
  bool Changed = false;
  for (MachineBasicBlock &Block : MF)
    for (MachineInstr &MI : Block)
      Changed |= C.combine(MI);
  return Changed;
}
