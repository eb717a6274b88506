//===- MetadataSections.h - What a runtime knows of a program ---*- C++ -*-===//
//
// Both sections are members of the report's JSON object: they look like JSON,
// but texts stand in them as they are.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_REPORTS_METADATASECTIONS_H
#define KCLC_REPORTS_METADATASECTIONS_H

struct _cl_compiler_program;

namespace llvm {
class raw_ostream;
}

/// The kernels and arguments as the source declares them.
void DumpDICLMetadata(llvm::raw_ostream &OS,
                      const _cl_compiler_program &Program);

/// What the runtime has to know to start the kernels, and what their code
/// consists of.
void DumpPavixCLMetadata(llvm::raw_ostream &OS,
                         const _cl_compiler_program &Program);

#endif // KCLC_REPORTS_METADATASECTIONS_H
