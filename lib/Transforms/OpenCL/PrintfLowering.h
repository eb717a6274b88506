//===- PrintfLowering.h - Lower printf to stores to a buffer ----*- C++ -*-===//

#ifndef KCLC_TRANSFORMS_OPENCL_PRINTFLOWERING_H
#define KCLC_TRANSFORMS_OPENCL_PRINTFLOWERING_H

#include <string>

namespace llvm {
class ModulePass;

/// Lowers all calls of printf in a linked program. \p Metadata receives the
/// formats and constant arguments, which the host needs to print the records.
/// It doesn't change if the program has no calls.
ModulePass *createPrintfLoweringPass(std::string &Metadata);

} // namespace llvm

#endif // KCLC_TRANSFORMS_OPENCL_PRINTFLOWERING_H
