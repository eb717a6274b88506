//===- KGPUAsmPrinter.cpp - Print functions as assembly -------------------===//

#include "Testing/Text/KGPUAsmPrinter.h"
#include "CodeGen/Target/KGPUTargetMachine.h"
#include "Support/Recovery.h"
#include "Testing/Text/KGPUInstPrinter.h"
#include "llvm/IR/Constants.h"
#include "llvm/MC/MCAsmInfo.h"
#include "llvm/MC/MCExpr.h"
#include "llvm/MC/MCInst.h"
#include "llvm/MC/MCStreamer.h"
#include "llvm/MC/TargetRegistry.h"

using namespace llvm;

KGPUAsmPrinter::KGPUAsmPrinter(TargetMachine &TM,
                               std::unique_ptr<MCStreamer> Streamer)
    : AsmPrinter(TM, std::move(Streamer)) {}

//===----------------------------------------------------------------------===//
// Instructions
//===----------------------------------------------------------------------===//

static MCSymbol *getSymbol(const MachineOperand &MO, AsmPrinter &Printer) {
  switch (MO.getType()) {
  case MachineOperand::MO_MachineBasicBlock:
    return MO.getMBB()->getSymbol();
  case MachineOperand::MO_ConstantPoolIndex:
    return Printer.GetCPISymbol(MO.getIndex());
  case MachineOperand::MO_JumpTableIndex:
    return Printer.GetJTISymbol(MO.getIndex());
  case MachineOperand::MO_ExternalSymbol:
    return Printer.GetExternalSymbolSymbol(MO.getSymbolName());
  case MachineOperand::MO_GlobalAddress:
    return Printer.getSymbol(MO.getGlobal());
  case MachineOperand::MO_BlockAddress:
    return Printer.GetBlockAddressSymbol(MO.getBlockAddress());
  default:
    KCLC_UNREACHABLE("unknown operand type");
  }
}

void llvm::LowerKGPUMachineInstrToMCInst(const MachineInstr &MI, MCInst &Out,
                                         AsmPrinter &Printer) {
  Out.setOpcode(MI.getOpcode());
  for (const MachineOperand &MO : MI.operands()) {
    if (MO.isRegMask() || (MO.isReg() && MO.isImplicit()))
      continue;
    if (MO.isReg())
      Out.addOperand(MCOperand::createReg(MO.getReg()));
    else if (MO.isImm())
      Out.addOperand(MCOperand::createImm(MO.getImm()));
    else if (MO.isFPImm())
      Out.addOperand(MCOperand::createImm(
          MO.getFPImm()->getValueAPF().bitcastToAPInt().getZExtValue()));
    else
      Out.addOperand(MCOperand::createExpr(
          MCSymbolRefExpr::create(getSymbol(MO, Printer), Printer.OutContext)));
  }
}

void KGPUAsmPrinter::emitInstruction(const MachineInstr *MI) {
  MCInst Inst;
  LowerKGPUMachineInstrToMCInst(*MI, Inst, *this);
  EmitToStreamer(*OutStreamer, Inst);
}

//===----------------------------------------------------------------------===//
// Operands of inline assembly
//===----------------------------------------------------------------------===//

static void printRegisterPrefix(const MachineInstr &MI, unsigned OpNo,
                                raw_ostream &OS) {
  if (OpNo == 0) {
    if (!TEXInstrInfo::hasSamplerAttrs(MI))
      return;
    uint64_t Attrs = TEXInstrInfo::getSamplerAttrs(MI);
    for (auto [Bit, Text] : {std::pair(1, ".p"), {2, ".o"}, {3, ".a"}})
      if (Attrs >> Bit & 1)
        OS << Text;
    OS << '\t';
  } else if (KGPUInstrInfo::canHaveModifier(MI, OpNo) &&
             KGPUInstrInfo::getSrcRptVal(MI, OpNo - 1)) {
    OS << "(r)";
  }
}

static void printRegisterSuffix(const MachineInstr &MI, unsigned OpNo,
                                raw_ostream &OS) {
  uint64_t Word = KGPUInstrInfo::getModifierVal(MI);
  if (!KGPUInstrInfo::canHaveModifier(MI, OpNo) &&
      MI.getOpcode() != KGPU::BRANCH)
    return;
  unsigned Position = KGPUInstrInfo::getISAPosn(MI, OpNo);
  if (Position == 0) {
    if (Mod::Sat.get(Word))
      OS << ".SAT";
    if (Mod::Shr.get(Word))
      OS << ".SHR";
  } else if (Position <= 3) {
    // For AND, OR and XOR the modifier inverts all bits, for others the sign.
    unsigned ISA = KGPUInstrInfo::getISAOpcode(MI);
    uint64_t Modifier = Mod::SrcMod[Position - 1].get(Word);
    if (Modifier == Mod::Negate)
      OS << (ISA == ALU2_AND || ISA == ALU2_OR || ISA == ALU2_XOR ? ".NOT"
                                                                  : ".NEG");
    if (Modifier & Mod::Absolute)
      OS << ".ABS";
    if (Modifier == Mod::AbsoluteThenNegate)
      OS << ".NEG";
  }
}

static void printRegister(const MachineInstr &MI, unsigned OpNo,
                          raw_ostream &OS) {
  Register Reg = MI.getOperand(OpNo).getReg();
  KCLC_ASSERT(!Register::isStackSlot(Reg));
  if (!Reg.isPhysical()) {
    OS << 'r' << Reg.id();
    return;
  }
  printRegisterPrefix(MI, OpNo, OS);
  if (Reg == KGPU::HW_PC)
    OS << "PC";
  else
    OS << KGPURegisterInfo::getPrettyName(Reg).lower();
  printRegisterSuffix(MI, OpNo, OS);
}

// Signed types begin with "i" in inline assembly, but with "s" in other text.
static std::string getTypeName(unsigned Type) {
  std::string Name = CVTInstTypeOpd::getDataTypeAsmStr(Type).str();
  if (Name.front() == 's')
    Name.front() = 'i';
  return Name;
}

static void printImmediate(const MachineInstr &MI, unsigned OpNo,
                           raw_ostream &OS) {
  uint32_t Value = MI.getOperand(OpNo).getImm();
  InstrKind K(MI);
  bool IsTypePair = OpNo == (K.is(KGPU::CVTa) ? 4u : 2u) &&
                    K.is(KGPU::CVTa, KGPU::CVTi, KGPU::CVTr);
  if (IsTypePair)
    OS << getTypeName(Value >> 8 & 0xFF) << '.' << getTypeName(Value & 0xFF);
  else
    OS << int32_t(Value);
}

static void printFloat(APFloat Value, raw_ostream &OS) {
  if (&Value.getSemantics() != &APFloat::IEEEsingle() &&
      &Value.getSemantics() != &APFloat::IEEEhalf())
    return;
  bool LosesInfo;
  Value.convert(APFloat::IEEEdouble(), APFloat::rmNearestTiesToEven,
                &LosesInfo);
  OS << format("%e", Value.convertToDouble());
}

bool KGPUAsmPrinter::PrintAsmOperand(const MachineInstr *MI, unsigned OpNo,
                                     const char *, raw_ostream &OS) {
  KCLC_ASSERT(OpNo < MI->getNumOperands() && "getOperand() out of range!");
  const MachineOperand &MO = MI->getOperand(OpNo);
  switch (MO.getType()) {
  case MachineOperand::MO_Register:
    printRegister(*MI, OpNo, OS);
    break;
  case MachineOperand::MO_Immediate:
    printImmediate(*MI, OpNo, OS);
    break;
  case MachineOperand::MO_FPImmediate:
    printFloat(MO.getFPImm()->getValueAPF(), OS);
    break;
  case MachineOperand::MO_MachineBasicBlock:
    OS << MO.getMBB()->getSymbol()->getName();
    break;
  case MachineOperand::MO_ConstantPoolIndex:
    OS << MAI->getPrivateGlobalPrefix() << "CPI" << getFunctionNumber() << '_'
       << MO.getIndex();
    break;
  case MachineOperand::MO_ExternalSymbol:
    OS << MO.getSymbolName();
    break;
  case MachineOperand::MO_GlobalAddress:
    OS << MO.getGlobal()->getName();
    break;
  default:
    OS << "<unknown operand type>";
    KCLC_UNREACHABLE("unknown operand type");
  }
  return false;
}

void LLVMInitializePavixAsmPrinter() {
  for (const Target &Registered : TargetRegistry::targets()) {
    if (StringRef(Registered.getBackendName()) != "KGPU")
      continue;
    auto &T = const_cast<Target &>(Registered);
    TargetRegistry::RegisterAsmPrinter(
        T,
        [](TargetMachine &TM,
           std::unique_ptr<MCStreamer> &&Streamer) -> AsmPrinter * {
          return new KGPUAsmPrinter(TM, std::move(Streamer));
        });
    TargetRegistry::RegisterMCInstPrinter(
        T,
        [](const Triple &, unsigned SyntaxVariant, const MCAsmInfo &MAI,
           const MCInstrInfo &MII,
           const MCRegisterInfo &MRI) -> MCInstPrinter * {
          return SyntaxVariant == 0 ? new KGPUInstPrinter(MAI, MII, MRI)
                                    : nullptr;
        });
  }
}
