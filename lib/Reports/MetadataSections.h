//===- MetadataSections.h - Print the metadata of a program -----*- C++ -*-===//
//
// The two sections are members of the report's JSON object. They resemble JSON,
// but strings aren't escaped.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_REPORTS_METADATASECTIONS_H
#define KCLC_REPORTS_METADATASECTIONS_H

struct _cl_compiler_program;

namespace llvm {
class raw_ostream;
}

/// Prints the kernels and their arguments as declared in the source.
void DumpDICLMetadata(llvm::raw_ostream &OS,
                      const _cl_compiler_program &Program);

/// Prints what a runtime needs to start the kernels, and their instruction
/// statistics.
void DumpPavixCLMetadata(llvm::raw_ostream &OS,
                         const _cl_compiler_program &Program);

#endif // KCLC_REPORTS_METADATASECTIONS_H
