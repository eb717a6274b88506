//===- KGPUAsmPrinter.h - Print functions as assembly -----------*- C++ -*-===//
//
// LLVM's AsmPrinter for this target. It writes assembly for people, and not the
// program object.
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

  /// Prints an operand of inline assembly. Operand modifiers (\p ExtraCode) are
  /// ignored.
  bool PrintAsmOperand(const MachineInstr *MI, unsigned OpNo,
                       const char *ExtraCode, raw_ostream &OS) override;
};

/// Converts \p MI to \p Out, without register masks and implicit registers.
void LowerKGPUMachineInstrToMCInst(const MachineInstr &MI, MCInst &Out,
                                   AsmPrinter &Printer);

} // namespace llvm

/// Registers the printers of functions and of instructions for both targets.
/// Idempotent.
void LLVMInitializePavixAsmPrinter();

#endif // KCLC_TESTING_TEXT_KGPUASMPRINTER_H
