//===- KGPUInstPrinter.h - Print instructions as assembly -------*- C++ -*-===//
//
// Prints lines such as
//
//   (sy)(rpt2)  add.f  r1.x, (neg)(r)r2.x, c5.y;
//
// tables/mnemonics.txt has the syntax of each instruction.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_TESTING_TEXT_KGPUINSTPRINTER_H
#define KCLC_TESTING_TEXT_KGPUINSTPRINTER_H

#include "llvm/MC/MCInstPrinter.h"

namespace llvm {

class KGPUInstPrinter : public MCInstPrinter {
public:
  using MCInstPrinter::MCInstPrinter;

  void printInst(const MCInst *MI, uint64_t Address, StringRef Annot,
                 const MCSubtargetInfo &STI, raw_ostream &OS) override;
  void printRegName(raw_ostream &OS, unsigned Reg) const override;
  std::pair<const char *, uint64_t> getMnemonic(const MCInst *MI) override;

  /// Returns the data type of the immediates of \p MI.
  static unsigned getImmediateType(const MCInst &MI);

  /// Prints the mnemonic and the operands.
  void printInstruction(const MCInst *MI, raw_ostream &OS);

private:
  static void printInstrMod(const MCInst *MI, raw_ostream &OS);
  static void printOprndMod(const MCInst *MI, unsigned OpNo, raw_ostream &OS);
  void printOperand(const MCInst *MI, unsigned OpNo, raw_ostream &OS);
  void printMemOperand(const MCInst *MI, unsigned BaseNo, unsigned OffsetNo,
                       raw_ostream &OS);
};

} // namespace llvm

#endif // KCLC_TESTING_TEXT_KGPUINSTPRINTER_H
