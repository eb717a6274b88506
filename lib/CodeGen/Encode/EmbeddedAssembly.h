//===- EmbeddedAssembly.h - Assembly in the middle of a kernel ------------===//

#ifndef KCLC_CODEGEN_ENCODE_EMBEDDEDASSEMBLY_H
#define KCLC_CODEGEN_ENCODE_EMBEDDEDASSEMBLY_H

#include <string>
#include <vector>

namespace llvm {
class KGPUTargetMachine;
class MachineInstr;

/// The statements of \p MI with their registers in place, ready to assemble.
std::string expandInlineAssembly(const MachineInstr &MI,
                                 const KGPUTargetMachine &TM);

/// The words of \p MI.
std::vector<uint64_t> assembleInline(const MachineInstr &MI,
                                     const KGPUTargetMachine &TM);

} // namespace llvm

#endif // KCLC_CODEGEN_ENCODE_EMBEDDEDASSEMBLY_H
