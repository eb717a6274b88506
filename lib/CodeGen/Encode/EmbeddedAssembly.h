//===- EmbeddedAssembly.h - Assembly in the middle of a kernel ------------===//

#ifndef KCLC_CODEGEN_ENCODE_EMBEDDEDASSEMBLY_H
#define KCLC_CODEGEN_ENCODE_EMBEDDEDASSEMBLY_H

#include <string>
#include <vector>

namespace llvm {
class KGPUTargetMachine;
class MachineFunction;
class MachineInstr;

/// The statements of \p MI with their registers in place, ready to assemble.
std::string expandInlineAssembly(const MachineInstr &MI,
                                 const KGPUTargetMachine &TM);

/// The words of \p MI.
std::vector<uint64_t> assembleInline(const MachineInstr &MI,
                                     const KGPUTargetMachine &TM);

/// Some chips fetch stale code after a change of programs. Kernels that can
/// notice invalidate the instruction cache, which a program does not need that
/// fits into the cache. Takes those statements out of such a program; true when
/// the driver must not preload its code.
bool removeCacheInvalidation(const std::vector<MachineFunction *> &Functions);

} // namespace llvm

#endif // KCLC_CODEGEN_ENCODE_EMBEDDEDASSEMBLY_H
