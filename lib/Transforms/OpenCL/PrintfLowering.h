//===- PrintfLowering.h - printf becomes a record in a buffer ---*- C++ -*-===//

#ifndef KCLC_TRANSFORMS_OPENCL_PRINTFLOWERING_H
#define KCLC_TRANSFORMS_OPENCL_PRINTFLOWERING_H

#include <string>

namespace llvm {
class ModulePass;

/// Replaces every call of printf in a linked program by stores to the printf
/// buffer. \p Metadata receives what the host needs to print them; it stays as
/// it is when the program doesn't print.
ModulePass *createPrintfLoweringPass(std::string &Metadata);

} // namespace llvm

#endif // KCLC_TRANSFORMS_OPENCL_PRINTFLOWERING_H
