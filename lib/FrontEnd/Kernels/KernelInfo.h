//===- KernelInfo.h - What the rest of the compiler knows of kernels ------===//
//
// Attribute words on functions and parameters, the nodes of opencl.kernels and
// some named metadata, and calls at a kernel's entry that carry what its source
// asks for. Their layout is a format: later stages and stored programs read it.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_FRONTEND_KERNELS_KERNELINFO_H
#define KCLC_FRONTEND_KERNELS_KERNELINFO_H

#include "clang/Basic/LLVM.h"

namespace clang {

class CodeGenerator;
class FunctionDecl;
class OpenCLAnalysis;
struct FrontEndOptions;

/// Writes all of it into the generator's module. \p Functions are those with a
/// body, in the order of the source.
void describeKernels(const FrontEndOptions &Options,
                     const OpenCLAnalysis &Analysis, CodeGenerator &Generator,
                     ArrayRef<FunctionDecl *> Functions);

} // namespace clang

#endif // KCLC_FRONTEND_KERNELS_KERNELINFO_H
