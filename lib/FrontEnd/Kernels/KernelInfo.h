//===- KernelInfo.h - Record the properties of kernels in the IR ----------===//
//
// Later stages get these from attribute words on functions and parameters, the
// nodes of opencl.kernels, other named metadata, and calls of intrinsics at the
// kernel's entry. This is a stable format, since stored programs contain it.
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

/// Adds the properties to the generator's module, and lowers the parameters of
/// kernels. \p Functions are those with a body, in source order.
void describeKernels(const FrontEndOptions &Options,
                     const OpenCLAnalysis &Analysis, CodeGenerator &Generator,
                     ArrayRef<FunctionDecl *> Functions);

} // namespace clang

#endif // KCLC_FRONTEND_KERNELS_KERNELINFO_H
