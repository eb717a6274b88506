//===- KGPUInstPrinter.cpp - Print instructions as assembly ---------------===//

#include "Testing/Text/KGPUInstPrinter.h"
#include "CodeGen/Target/Instr/Classes/ALUInstrInfo.h"
#include "CodeGen/Target/Instr/Classes/FLOWInstrInfo.h"
#include "CodeGen/Target/Instr/Classes/MOVCVTInstrInfo.h"
#include "llvm/MC/MCExpr.h"
#include "llvm/MC/MCInst.h"

using namespace llvm;
using namespace llvm::KGPU;

using Base = KGPUInstrInfoBase;

#include "KGPUMnemonics.inc"

/// Returns the syntax of an opcode, in which control characters represent
/// operands.
static const char *getText(unsigned Opcode) {
  return Opcode <= LastGenericOpcode
             ? ""
             : &Texts[TextOffsets[Opcode - LastGenericOpcode - 1]];
}

static uint64_t getModifierWord(const MCInst &MI) {
  // Implicit registers may follow it.
  for (const MCOperand &MO : reverse(MI))
    if (MO.isImm())
      return MO.getImm();
    else if (!MO.isReg())
      break;
  return 0;
}

//===----------------------------------------------------------------------===//
// Instructions
//===----------------------------------------------------------------------===//

std::pair<const char *, uint64_t>
KGPUInstPrinter::getMnemonic(const MCInst *MI) {
  return {getText(MI->getOpcode()), 0};
}

void KGPUInstPrinter::printRegName(raw_ostream &OS, unsigned Reg) const {
  OS << getRegisterName(Reg);
}

void KGPUInstPrinter::printInst(const MCInst *MI, uint64_t, StringRef Annot,
                                const MCSubtargetInfo &, raw_ostream &OS) {
  OS << '\t';
  printInstrMod(MI, OS);
  if (MI->getOpcode() == NOP) {
    if (int64_t Repeat = MI->getOperand(0).getImm())
      OS << "(rpt" << Repeat << ')';
    OS << "\tnop;";
    return;
  }
  printInstruction(MI, OS);
  OS << ';';
  printAnnotation(OS, Annot);
}

void KGPUInstPrinter::printInstrMod(const MCInst *MI, raw_ostream &OS) {
  uint64_t Word = getModifierWord(*MI);
  if (Mod::Sync.get(Word))
    OS << "(sy)";
  if (Mod::SyncShort.get(Word))
    OS << "(ss)";
  if (Mod::Unlock.get(Word))
    OS << "(ul)";
  if (Mod::JoinPoint.get(Word))
    OS << "(jp)";
  KGPUInstrClass Class = InstrKind(MI->getOpcode()).getClass();
  if (uint64_t Repeat = Mod::Rpt.get(Word))
    OS << "(rpt" << Repeat << ')';
  else if ((Class == KIC_ALU2 || Class == KIC_ALU3) && Mod::Nop.get(Word))
    OS << "(nop" << Mod::Nop.get(Word) << ')';
}

/// Prints the number of coordinates, and whether the access is typed. \p OpNo
/// is the operand of the second coordinate.
static void printCoordGroup(const MCInst &MI, unsigned OpNo, raw_ostream &OS) {
  auto IsNull = [&](unsigned No) {
    const MCOperand &MO = MI.getOperand(No);
    return !MO.isReg() || (MO.getReg() >= HW_NULL0 && MO.getReg() <= HW_NULL3);
  };
  OS << (IsNull(OpNo) ? 1 : IsNull(OpNo + 1) ? 2 : 3) << 'd';
  const MCOperand &Resource = MI.getOperand(MI.getNumOperands() - 3);
  if (Resource.isImm() && Resource.getImm())
    OS << "typed";
}

void KGPUInstPrinter::printInstruction(const MCInst *MI, raw_ostream &OS) {
  static constexpr StringLiteral Modes[] = {"lt", "le", "gt", "ge",
                                            "eq", "ne", "rev"};
  // After a command follow the indexes of the operands that it prints, plus 1.
  enum Command : char {
    Operand = 1,
    Address,
    Types,
    Compare,
    Dimensions,
    Offset
  };
  OS << '\t';
  for (const char *Text = getText(MI->getOpcode()); *Text; ++Text) {
    if (*Text > Offset) {
      OS << *Text;
      continue;
    }
    char Command = *Text;
    unsigned OpNo = uint8_t(*++Text) - 1;
    switch (Command) {
    case Operand:
      printOperand(MI, OpNo, OS);
      break;
    case Address:
      printMemOperand(MI, OpNo, uint8_t(*++Text) - 1, OS);
      break;
    case Types: {
      int64_t Pair = MI->getOperand(OpNo).getImm();
      OS << '.' << CVTInstTypeOpd::getDataTypeAsmStr(Pair >> 8 & 0xFF)
         << CVTInstTypeOpd::getDataTypeAsmStr(Pair & 0xFF);
      break;
    }
    case Compare: {
      uint64_t Mode = MI->getOperand(OpNo).getImm();
      OS << '.' << (Mode < std::size(Modes) ? Modes[Mode] : "");
      break;
    }
    case Dimensions:
      printCoordGroup(*MI, OpNo, OS);
      break;
    case Offset:
      OS << MI->getOperand(OpNo).getImm();
      break;
    }
  }
}

//===----------------------------------------------------------------------===//
// Operands
//===----------------------------------------------------------------------===//

void KGPUInstPrinter::printOprndMod(const MCInst *MI, unsigned OpNo,
                                    raw_ostream &OS) {
  unsigned Opcode = MI->getOpcode();
  bool IsFirst;
  unsigned Position = Base::getISAOpdForLoc(Opcode, OpNo, &IsFirst);
  if (!IsFirst || Position >= Base::getISAOpdSizeList(Opcode).size())
    return;
  uint64_t Word = getModifierWord(*MI);
  bool IsBranch = FLOWInstrInfo::isConditionalBranch(Opcode);
  if (Position == 0 && !IsBranch) {
    static constexpr StringLiteral Roundings[] = {"", "(even)", "(pos)",
                                                  "(neg)"};
    OS << Roundings[Mod::Rounding.get(Word)];
    if (Mod::Sat.get(Word) && !ALU3InstrInfo::isShiftMaskMergeInstr(Opcode))
      OS << "(sat)";
    if (Mod::Shr.get(Word))
      OS << "(shr)";
    return;
  }
  // Branches have no destination before their sources.
  unsigned Src = IsBranch ? Position : Position - 1;
  if (Src >= 3)
    return;
  static constexpr StringLiteral SrcModifiers[] = {"", "(neg)", "(abs)",
                                                   "(absneg)"};
  uint64_t Value = Mod::SrcMod[Src].get(Word);
  OS << (IsBranch && Value == Mod::Negate ? "!" : SrcModifiers[Value]);
  if (Mod::Rpt.get(Word) && Mod::SrcRpt[Src].get(Word))
    OS << "(r)";
}

unsigned KGPUInstPrinter::getImmediateType(const MCInst &MI) {
  // These interpolate floats, but their immediate is the index of an input.
  const InstrKind Kind(MI.getOpcode());
  if (Kind.is(BARYi, FLATi))
    return KGPU_DT_U32;
  switch (Kind.getClass()) {
  case KIC_MOV:
    return MOVCVTInstrInfo::getSrcDataType(&MI);
  case KIC_ALU2:
  case KIC_ALU3:
    return ALU2InstrInfo::getSrcDataType(MI.getOpcode());
  default:
    return KGPU_DT_S32;
  }
}

static void printFloat(float Value, raw_ostream &OS) {
  uint32_t Bits = FloatToBits(Value);
  if (Bits == 0x40490FDB) {
    OS << "(pi)";
  } else if (Bits == 0x402DF854) {
    OS << "(e)";
  } else {
    SmallString<32> Text;
    APFloat(Value).toString(Text, /*FormatPrecision=*/0,
                            /*FormatMaxPadding=*/3);
    OS << '(' << Text << (Text.str().contains('.') ? ")" : ".0)");
  }
}

static void printHalf(uint16_t Bits, raw_ostream &OS) {
  APFloat Value(APFloat::IEEEhalf(), APInt(16, Bits));
  bool LosesInfo;
  Value.convert(APFloat::IEEEsingle(), APFloat::rmNearestTiesToEven,
                &LosesInfo);
  OS << 'h';
  printFloat(Value.convertToFloat(), OS);
}

/// Truncates an immediate to its type.
static int64_t truncateToType(int64_t Value, unsigned Type) {
  switch (Type) {
  case KGPU_DT_U16:
    return uint16_t(Value);
  case KGPU_DT_U32:
    return uint32_t(Value);
  case KGPU_DT_S16:
    return int16_t(Value);
  case KGPU_DT_S8_16:
    return uint8_t(Value);
  case KGPU_DT_S8_32:
    return int8_t(Value);
  default:
    return int32_t(Value);
  }
}

static void printImmediate(int64_t Value, unsigned Type, raw_ostream &OS) {
  switch (Type) {
  case KGPU_DT_F32:
    return printFloat(BitsToFloat(Value), OS);
  case KGPU_DT_F16:
  case KGPU_DT_INVALID:
    return printHalf(Value, OS);
  case KGPU_DT_S16:
    OS << "h(" << truncateToType(Value, Type) << ')';
    return;
  default:
    OS << truncateToType(Value, Type);
  }
}

void KGPUInstPrinter::printOperand(const MCInst *MI, unsigned OpNo,
                                   raw_ostream &OS) {
  printOprndMod(MI, OpNo, OS);
  const MCOperand &MO = MI->getOperand(OpNo);
  if (MO.isReg()) {
    KCLC_ASSERT(MO.getReg() && "this is not a register!");
    OS << getRegisterName(MO.getReg()).lower();
  } else if (MO.isImm()) {
    printImmediate(MO.getImm(), getImmediateType(*MI), OS);
  } else {
    int64_t Value;
    if (MO.getExpr()->evaluateAsAbsolute(Value))
      OS << format_hex(Value, 0);
    else
      MO.getExpr()->print(OS, &MAI);
  }
}

void KGPUInstPrinter::printMemOperand(const MCInst *MI, unsigned BaseNo,
                                      unsigned OffsetNo, raw_ostream &OS) {
  printOperand(MI, BaseNo, OS);
  const MCOperand &Offset = MI->getOperand(OffsetNo);
  if (!Offset.isImm()) {
    OS << '+';
    printOperand(MI, OffsetNo, OS);
    return;
  }
  int64_t Value = truncateToType(Offset.getImm(), getImmediateType(*MI));
  if (Value)
    OS << (Value > 0 ? "+" : "") << Value;
}
