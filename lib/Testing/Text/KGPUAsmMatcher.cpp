//===- KGPUAsmMatcher.cpp - Match statements to opcodes -------------------===//

#include "CodeGen/Target/Instr/KGPUInstrInfoBase.h"
#include "CodeGen/Target/Instr/OperandQueries.h"
#include "CodeGen/Target/Registers/KGPURegisterInfo.h"
#include "Testing/Text/KGPUAsmParser.h"
#include "Testing/Text/KGPUInstPrinter.h"
#include "llvm/MC/MCInst.h"
#include "llvm/MC/MCStreamer.h"

using namespace llvm;
using namespace llvm::KGPU;

namespace {
#include "AsmMatches.inc"

/// An operand in the syntax of an opcode.
struct SyntaxOperand {
  OperandKind Kind;
  uint8_t MachineOperand; ///< Index of the machine operand plus 1; 0: none.
};
} // namespace

/// Parses the data types of a conversion, such as ".f32s16".
static Optional<int64_t> parseTypes(StringRef Suffix) {
  if (!Suffix.consume_front("."))
    return None;
  const size_t Second = Suffix.find_first_of("fsu", 1);
  const auto From = parseDatatype(Suffix.take_front(Second));
  const auto To = parseDatatype(Suffix.substr(Second));
  if (!From || !To)
    return None;
  return *From << 8 | *To;
}

static Optional<int64_t> parseComparison(StringRef Suffix) {
  static constexpr StringLiteral Modes[] = {".lt", ".le", ".gt", ".ge",
                                            ".eq", ".ne", ".rev"};
  const auto *Mode = find(Modes, Suffix.lower());
  if (Mode == std::end(Modes))
    return None;
  return Mode - Modes;
}

/// Whether \p Reg matches \p Kind. Constant registers match like general ones
/// of the same width.
static bool isOfKind(MCRegister Reg, OperandKind Kind) {
  switch (Kind) {
  case Full:
    return FullRCRegClass.contains(Reg) || (Reg >= XC0_0 && Reg < XH0_0);
  case Half:
    return HalfRCRegClass.contains(Reg) || Reg >= XH0_0;
  case Hardware:
    return HWRCRegClass.contains(Reg) && Reg != HW_A1;
  case Predicate:
    return PredRCRegClass.contains(Reg);
  case ConstantZero:
    return Reg >= C0_0 && Reg <= C0_3;
  default:
    return Kind == RegisterOrImmediate;
  }
}

/// Converts \p O to a machine operand. Returns an invalid operand for a
/// matching word, which has none, and None if \p O doesn't match.
static Optional<MCOperand> convert(const KGPUOperand &O, SyntaxOperand P) {
  const auto Wrap = [](Optional<int64_t> Value) -> Optional<MCOperand> {
    if (!Value)
      return None;
    return MCOperand::createImm(*Value);
  };
  if (O.isToken()) {
    if (P.Kind == Types)
      return Wrap(parseTypes(O.getToken()));
    if (P.Kind == Compare)
      return Wrap(parseComparison(O.getToken()));
    if (P.Kind <= NumWords && Words[P.Kind - 1] == O.getToken())
      return MCOperand();
    return None;
  }
  if (O.isReg() && isOfKind(O.getReg(), P.Kind))
    return MCOperand::createReg(O.getReg());
  if (P.Kind != Immediate && P.Kind != RegisterOrImmediate)
    return None;
  if (O.isReal())
    return MCOperand::createDFPImm(DoubleToBits(O.getReal().convertToDouble()));
  if (O.isImm())
    return MCOperand::createImm(O.getImm());
  return None;
}

/// Converts a floating-point literal to the precision of \p Inst. Returns false
/// if its immediates are integers.
static bool encodeReal(const MCInst &Inst, MCOperand &O) {
  const unsigned Type = KGPUInstPrinter::getImmediateType(Inst);
  if (Type != KGPU_DT_F32 && Type != KGPU_DT_F16)
    return false;
  APFloat Value(BitsToDouble(O.getDFPImm()));
  bool LosesInfo;
  Value.convert(Type == KGPU_DT_F32 ? APFloat::IEEEsingle()
                                    : APFloat::IEEEhalf(),
                APFloat::rmNearestTiesToEven, &LosesInfo);
  O = MCOperand::createImm(Value.bitcastToAPInt().getZExtValue());
  return true;
}

static const KGPUOperand &get(const OperandVector &Operands, size_t N) {
  return static_cast<const KGPUOperand &>(*Operands[N]);
}

/// The machine operand for an operand of the statement.
struct MatchedOperand {
  unsigned Index; ///< In the statement.
  MCOperand Value;
};
/// By index of the machine operand.
using MachineOrder = std::map<unsigned, MatchedOperand>;

static bool match(const OperandVector &Operands, const uint8_t *Syntax,
                  MachineOrder &Order) {
  Order.clear();
  for (size_t N = 1; N != Operands.size(); ++N, Syntax += 2) {
    const SyntaxOperand P{OperandKind(Syntax[0]), Syntax[1]};
    const auto Operand = P.Kind ? convert(get(Operands, N), P) : None;
    if (!Operand)
      return false;
    if (P.MachineOperand)
      Order[P.MachineOperand - 1] = {unsigned(N), *Operand};
  }
  return !*Syntax;
}

/// Adds the first \p Count machine operands. Of the consecutive registers of a
/// hardware operand, statements only contain the first one. They also lack the
/// attributes of instructions, which become 0.
static void addOperands(const MachineOrder &Order, unsigned Count,
                        MCInst &Inst) {
  for (unsigned No = 0; No != Count; ++No) {
    const auto Matched = Order.find(No);
    bool IsFirst = true;
    KGPUInstrInfoBase::getISAOpdForLoc(Inst.getOpcode(), No, &IsFirst);
    if (Matched != Order.end())
      Inst.addOperand(Matched->second.Value);
    else if (!IsFirst && Inst.getOperand(No - 1).isReg())
      Inst.addOperand(
          MCOperand::createReg(Inst.getOperand(No - 1).getReg() + 1));
    else
      Inst.addOperand(MCOperand::createImm(0));
  }
}

bool KGPUAsmParser::addOperandModifiers(const MCInst &Inst,
                                        const KGPUOperand &O, unsigned Index) {
  const OperandMods &Mods = O.Mods;
  bool IsFirst;
  const unsigned Position =
      KGPUInstrInfoBase::getISAOpdForLoc(Inst.getOpcode(), Index, &IsFirst);
  if (!IsFirst)
    return Mods.any() &&
           Error(O.getStartLoc(), "Modifier are not allowed on this operand.");
  if (Position == 0) {
    Mod::Sat.set(InstModWord, Mods.Sat);
    Mod::Shr.set(InstModWord, Mods.Shr);
    Mod::Rounding.set(InstModWord, Mods.DstMode);
    return (Mods.Repeat || Mods.SrcMod > 1 || Mods.Last) &&
           Error(O.getStartLoc(), "Invalid dst modifiers specified.");
  }
  if (Position > 3)
    return false;
  if (Mods.Repeat)
    Mod::SrcRpt[Position - 1].set(InstModWord, 1);
  Mod::SrcMod[Position - 1].set(InstModWord, Mods.SrcMod);
  return (Mods.Sat || Mods.Shr || Mods.DstMode == 1 || Mods.DstMode == 2) &&
         Error(O.getStartLoc(), "Invalid src modifiers specified.");
}

bool KGPUAsmParser::MatchAndEmitInstruction(SMLoc Loc, unsigned &Opcode,
                                            OperandVector &Operands,
                                            MCStreamer &Out, uint64_t &, bool) {
  MCInst Inst;
  const bool Failed = matchInstruction(Operands, Loc, Inst);
  if (!Failed) {
    Opcode = Inst.getOpcode();
    Out.emitInstruction(Inst, getSTI());
  }
  startStatement();
  return Failed;
}

bool KGPUAsmParser::matchInstruction(const OperandVector &Operands, SMLoc Loc,
                                     MCInst &Inst) {
  const KGPUOperand &Name = get(Operands, 0);
  const auto *Mnemonic = find_if(
      Mnemonics, [&](const auto &M) { return M.Text == Name.getToken(); });
  if (Mnemonic == std::end(Mnemonics))
    return Error(Loc, "invalid instruction",
                 SMRange(Name.getStartLoc(), Name.getEndLoc()));
  const bool IsLast = Mnemonic + 1 == std::end(Mnemonics);
  const auto *Row = &Matches[Mnemonic->FirstMatch];
  const auto *End =
      IsLast ? std::end(Matches) : &Matches[Mnemonic[1].FirstMatch];
  MachineOrder Order;
  while (Row != End && !match(Operands, &::Operands[Row->FirstOperand], Order))
    ++Row;
  if (Row == End)
    return Error(Loc, "invalid operand for instruction");

  Inst.setLoc(Loc);
  Inst.setOpcode(LastGenericOpcode + 1 + Row->Opcode);
  // The modifier word is the last operand, and added below.
  const unsigned Count = MII.get(Inst.getOpcode()).getNumOperands();
  addOperands(Order, Count ? Count - 1 : 0, Inst);
  for (MCOperand &O : Inst)
    if (O.isDFPImm() && !encodeReal(Inst, O))
      return Error(Loc, "invalid operand for instruction");
  if (Inst.getOpcode() == NOP) {
    Inst.getOperand(0).setImm(Mod::Rpt.get(InstModWord));
    Mod::Rpt.set(InstModWord, 0);
  }
  for (const auto &[MachineOperand, Matched] : Order)
    if (addOperandModifiers(Inst, get(Operands, Matched.Index), MachineOperand))
      return true;
  Inst.addOperand(MCOperand::createImm(InstModWord));
  return false;
}
