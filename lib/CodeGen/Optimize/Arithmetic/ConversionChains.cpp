//===- ConversionChains.cpp - Integers that change their width twice ------===//
//
// A row of conversions and masks keeps some low bits of its first source and
// fills the others with zeros or copies of the sign, which one instruction can
// do as well.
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

static cl::opt<bool>
    Join("join-conversions", cl::init(true), cl::Hidden,
         cl::desc("Join conversions and masks of integers in a row"));

namespace {

/// What a register has of another one: its low bits, extended.
struct Extension {
  unsigned Bits;
  bool IsSigned;
};

/// Instructions that give \c Result of \c Source, and nothing else.
struct Row {
  Register Source;
  Extension Result;
  unsigned Length; ///< without copies
};

struct Operation {
  unsigned Opcode;
  int64_t Operand; ///< behind the source
};

class Chains {
public:
  explicit Chains(MachineFunction &MF) : MF(MF), MRI(MF.getRegInfo()) {}
  bool join(MachineInstr &MI);

private:
  unsigned getWidth(const MachineOperand &MO) const;
  Optional<Extension> getExtension(const MachineInstr &MI) const;
  bool isExtended(const Row &R);
  MachineInstr *getWriter(Register Reg) const;
  bool replace(MachineInstr &MI, const Row &R);

  MachineFunction &MF;
  MachineRegisterInfo &MRI;
  Optional<KnownValues> Known; ///< once somebody asks
};

} // namespace

/// Of a general register; 0 for others.
unsigned Chains::getWidth(const MachineOperand &MO) const {
  if (!MO.isReg() || !MO.getReg().isVirtual() || MO.getSubReg())
    return 0;
  const TargetRegisterClass *RC = MRI.getRegClass(MO.getReg());
  if (RC == &FullRCRegClass)
    return 32;
  // A byte has half a register.
  return RC == &HalfRCRegClass || RC == &ByteRCRegClass ? 16 : 0;
}

/// What \p MI gives of its first source, if it does nothing else.
Optional<Extension> Chains::getExtension(const MachineInstr &MI) const {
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

/// What two extensions in a row do to the first source; \p Width is that of the
/// second one's result.
static Optional<Extension> chain(Extension First, Extension Second,
                                 unsigned Width) {
  if (Second.Bits <= First.Bits)
    return Second;
  // The sign would fill only some of the other bits.
  if (First.IsSigned && !Second.IsSigned && Second.Bits != Width)
    return None;
  return First;
}

/// Whether the source is already what the row makes of it. A mask alone is
/// hardly ever needless, unless it takes a byte from half a register: selection
/// does not know what bytes have above them.
bool Chains::isExtended(const Row &R) {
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

/// The instruction that gives \p E of a register, if there is one.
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

/// The instruction that \p Reg comes from, if it has this value for ever.
MachineInstr *Chains::getWriter(Register Reg) const {
  return KGPURI::getKind(MRI, Reg) == KGPURI::RegAgg
             ? nullptr
             : MRI.getUniqueVRegDef(Reg);
}

/// Lets \p MI do alone what the row does that ends with it.
bool Chains::replace(MachineInstr &MI, const Row &R) {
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

bool Chains::join(MachineInstr &MI) {
  Optional<Extension> Result = MI.isCopy() ? None : getExtension(MI);
  if (!Result)
    return false;
  const Register Last = MI.getOperand(0).getReg();
  const unsigned Width = getWidth(MI.getOperand(0));
  const bool IsByte = Width == 16 && !MRI.use_nodbg_empty(Last) &&
                      all_of(MRI.use_nodbg_operands(Last), readsLowByte);
  SmallVector<Row, 4> Rows;
  const MachineInstr *First = &MI;
  for (unsigned Length = 1; Result;) {
    // Who reads a byte does not see what fills the rest.
    if (IsByte && Result->Bits >= 8)
      Result = Extension{Width, false};
    const Register Source = First->getOperand(1).getReg();
    First = getWriter(Source);
    if (!First)
      break;
    Rows.push_back({Source, *Result, Length});
    const Optional<Extension> Before =
        MRI.hasOneNonDBGUse(Source) ? getExtension(*First) : None;
    Result = Before ? chain(*Before, *Result, Width) : None;
    Length += !First->isCopy();
  }
  if (none_of(reverse(Rows), [&](const Row &R) { return replace(MI, R); }))
    return false;
  if (IsByte && Known)
    Known->forget(Last);
  return true;
}

bool KGPU::joinConversions(MachineFunction &MF) {
  if (!Join || getRegisteredOption<bool>("disable-cvtopt"))
    return false;
  Chains C(MF);
  bool Changed = false;
  for (MachineBasicBlock &Block : MF)
    for (MachineInstr &MI : Block)
      Changed |= C.join(MI);
  return Changed;
}
