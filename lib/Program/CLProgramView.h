//===- CLProgramView.h - Read the program section of an object --*- C++ -*-===//
//
// The records of this section have more fields in newer versions of the format.
// The result always has the newest layout: fields that the object's version
// doesn't have are set to a default.
//
// Names and sampler literals point to the section.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_PROGRAM_CLPROGRAMVIEW_H
#define KCLC_PROGRAM_CLPROGRAMVIEW_H

#include "Formats/ObjectFormat.h"
#include "llvm/ADT/ArrayRef.h"
#include "llvm/ADT/Optional.h"
#include "llvm/ADT/StringRef.h"
#include <vector>

struct KGPUObjectKernelArgument : KGPUObjKernelArgSymbol {
  llvm::StringRef ArgName;
  llvm::StringRef ArgTypeName;
};

struct KGPUObjectKernel : KGPUObjKernelSymbol {
  llvm::StringRef KernelName;
  llvm::ArrayRef<KGPUObjSamplerLiteral> SamplerLits;
  std::vector<KGPUObjectKernelArgument> Arguments;
};

struct KGPUObjectCLProgram : KGPUObjCLProg {
  std::vector<KGPUObjectKernel> Kernels;

  /// Reads \p Section, which begins at the program header and may extend beyond
  /// the end of the section. Returns None unless all records are inside it, and
  /// nested records inside the enclosing one. \p Version is the effective
  /// version, 21 to 46.
  static llvm::Optional<KGPUObjectCLProgram>
  Create(llvm::ArrayRef<uint8_t> Section, uint32_t Version);
};

#endif // KCLC_PROGRAM_CLPROGRAMVIEW_H
