//===- KGPUObjectLayer.h - Write ELF objects without code -------*- C++ -*-===//
//
// Emits ELF objects with the functions, line numbers and data of a program, for
// tools that read these. All instruction words are 0, since encoding them needs
// MachineInstrs: lib/CodeGen/Encode does that for program objects.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_TESTING_TEXT_KGPUOBJECTLAYER_H
#define KCLC_TESTING_TEXT_KGPUOBJECTLAYER_H

/// Registers code emitter and assembler back end of both targets. Idempotent.
void LLVMInitializePavixObjectLayer();

#endif // KCLC_TESTING_TEXT_KGPUOBJECTLAYER_H
