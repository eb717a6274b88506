//===- CLProgramView.h - The program section of an object, read -----------===//
//
// The layout of the section grew over the versions of the format. Readers see
// every object in the newest layout: a field that an object's version does not
// have holds the value that stands for "not there".
//
// Names and sampler literals point into the section.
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

  /// \p Section starts at the program header and may end behind the section.
  /// None when a record does not lie inside it or inside the record that it
  /// belongs to. \p Version is the effective one, 21 to 46.
  static llvm::Optional<KGPUObjectCLProgram>
  Create(llvm::ArrayRef<uint8_t> Section, uint32_t Version);
};

#endif // KCLC_PROGRAM_CLPROGRAMVIEW_H
