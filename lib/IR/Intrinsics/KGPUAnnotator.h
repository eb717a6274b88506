//===- KGPUAnnotator.h - Annotate printed IR --------------------*- C++ -*-===//
//
// Texture and buffer intrinsics have their attributes as bits of an integer,
// and many floating-point constants are printed in hexadecimal. This writer
// adds comments that decode both:
//
//   M.print(Stream, &getIRAnnotator());
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_IR_INTRINSICS_KGPUANNOTATOR_H
#define KCLC_IR_INTRINSICS_KGPUANNOTATOR_H

#include "llvm/IR/AssemblyAnnotationWriter.h"

namespace llvm {

class KGPUAnnotator : public AssemblyAnnotationWriter {
public:
  void printInfoComment(const Value &V, formatted_raw_ostream &OS) override;
};

/// The annotator has no state, so all threads can share it.
AssemblyAnnotationWriter &getIRAnnotator();

} // namespace llvm

#endif // KCLC_IR_INTRINSICS_KGPUANNOTATOR_H
