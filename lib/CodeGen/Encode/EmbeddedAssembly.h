//===- EmbeddedAssembly.h - Assemble inline assembly ------------*- C++ -*-===//
//
// Encodes the inline assembly of a program. References to operands in the text
// are replaced with the allocated registers, then the assembler translates it
// to instruction words.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_ENCODE_EMBEDDEDASSEMBLY_H
#define KCLC_CODEGEN_ENCODE_EMBEDDEDASSEMBLY_H

#include <string>
#include <vector>

namespace llvm {
class KGPUTargetMachine;
class MachineInstr;

/// Returns the statements of \p MI with references to operands replaced by
/// registers.
std::string expandInlineAssembly(const MachineInstr &MI,
                                 const KGPUTargetMachine &TM);

/// Returns the instruction words of \p MI; none after errors.
std::vector<uint64_t> assembleInline(const MachineInstr &MI,
                                     const KGPUTargetMachine &TM);

} // namespace llvm

#endif // KCLC_CODEGEN_ENCODE_EMBEDDEDASSEMBLY_H
