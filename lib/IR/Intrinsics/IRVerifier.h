//===- IRVerifier.h - Verify GPU intrinsics and attributes ------*- C++ -*-===//
//
// LLVM's verifier doesn't know the GPU's intrinsics and attribute words.
// Instruction selection relies on declarations that match the table, so these
// functions replace LLVM's everywhere.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_IR_INTRINSICS_IRVERIFIER_H
#define KCLC_IR_INTRINSICS_IRVERIFIER_H

namespace llvm {
class Function;
class FunctionPass;
class Module;
class raw_ostream;

namespace KGPU {

// Both run LLVM's verifier, too, and return true if there is an error. They
// print errors to \p Reasons unless that is null.
bool verifyModule(const Module &M, raw_ostream *Reasons = nullptr);
bool verifyFunction(const Function &F, raw_ostream *Reasons = nullptr);

/// Whether the option -verify-ir is set.
bool isVerifyingIR();

} // namespace KGPU

/// Verifies each function, as the pass "kgpu-verify", and exits with a fatal
/// error if one is broken. Only checks the rules for the GPU, which source code
/// can violate by declaring intrinsics; -verify-ir adds LLVM's rules.
FunctionPass *createIRVerifierPass();

} // namespace llvm

#endif // KCLC_IR_INTRINSICS_IRVERIFIER_H
