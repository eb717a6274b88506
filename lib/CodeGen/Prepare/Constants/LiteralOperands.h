//===- LiteralOperands.h - Literals as constant registers -------*- C++ -*-===//
//
// An operand can be a small number, and a few that are popular, but no other
// literal: those would take an instruction and a general register each. Most
// operands can also be a constant register, which costs nothing, and the
// runtime fills in what the program object says. So literals get the registers
// that tables and arguments have left.
//
// Without this, real programs take 0.5 to 1 % longer, and single kernels 15 %.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_PREPARE_CONSTANTS_LITERALOPERANDS_H
#define KCLC_CODEGEN_PREPARE_CONSTANTS_LITERALOPERANDS_H

namespace llvm {
class FunctionPass;
class KGPUTargetMachine;

FunctionPass *createLiteralOperandsPass(KGPUTargetMachine &TM);

} // namespace llvm

#endif // KCLC_CODEGEN_PREPARE_CONSTANTS_LITERALOPERANDS_H
