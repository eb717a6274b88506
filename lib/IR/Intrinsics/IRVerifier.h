//===- IRVerifier.h - Checks of the system's own IR -------------*- C++ -*-===//
//
// LLVM's verifier knows nothing of our intrinsics and attribute words. A
// declaration that does not fit the catalogue would be selected as if it did,
// so both verifiers run wherever one does.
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

// Both run LLVM's verifier, too, and return true for what is broken. The
// reasons go to the stream unless it is null.
bool verifyModule(const Module &M, raw_ostream *Reasons = nullptr);
bool verifyFunction(const Function &F, raw_ostream *Reasons = nullptr);

/// Whether -verify-ir is given.
bool isVerifyingIR();

} // namespace KGPU

/// Verifies every function, as the pass "kgpu-verify". A broken function is a
/// fatal error. Requests check the system's own rules alone, which sources can
/// break by naming intrinsics; -verify-ir adds LLVM's.
FunctionPass *createIRVerifierPass();

} // namespace llvm

#endif // KCLC_IR_INTRINSICS_IRVERIFIER_H
