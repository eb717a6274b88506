//===- KGPUAsmPrinter.h - Machine code as assembly text ---------*- C++ -*-===//
//
// For the output format that shows a program instead of storing it.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_TESTING_TEXT_KGPUASMPRINTER_H
#define KCLC_TESTING_TEXT_KGPUASMPRINTER_H

#include "llvm/CodeGen/AsmPrinter.h"

namespace llvm {

class KGPUAsmPrinter : public AsmPrinter {
public:
  KGPUAsmPrinter(TargetMachine &TM, std::unique_ptr<MCStreamer> Streamer);
  StringRef getPassName() const override { return "KGPU Assembly Printer"; }
  void emitInstruction(const MachineInstr *MI) override;

  /// Writes an operand that inline assembly refers to. No letter after the
  /// operand's number changes its form.
  bool PrintAsmOperand(const MachineInstr *MI, unsigned OpNo,
                       const char *ExtraCode, raw_ostream &OS) override;
};

/// Register masks have no counterpart in \p Out and are left out.
void LowerKGPUMachineInstrToMCInst(const MachineInstr &MI, MCInst &Out,
                                   AsmPrinter &Printer);

} // namespace llvm

/// Registers the printers of functions and of instructions for both targets.
/// Idempotent.
void LLVMInitializePavixAsmPrinter();

#endif // KCLC_TESTING_TEXT_KGPUASMPRINTER_H
