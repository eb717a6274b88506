//===- KGPUAnnotator.h - Comments in printed IR -----------------*- C++ -*-===//
//
// Texture and buffer intrinsics take their properties as bits of a number, and
// many floating-point constants are written in hexadecimal. With this writer a
// dump says what they mean:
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

/// It has no state, so all threads share it.
AssemblyAnnotationWriter &getIRAnnotator();

} // namespace llvm

#endif // KCLC_IR_INTRINSICS_KGPUANNOTATOR_H
