//===- AddressWords.h - Addresses in the words of loads and stores --------===//

#ifndef KCLC_ASSEMBLY_ENCODE_ADDRESSWORDS_H
#define KCLC_ASSEMBLY_ENCODE_ADDRESSWORDS_H

#include "Assembly/Check/Memory/LDSTAnalyzer.h"

namespace llvm {
namespace KGPU {
namespace Asm {

/// An address that is read, or written to.
void encodeSourceAddress(uint64_t &Word, const MemoryAddress &M,
                         unsigned Generation);
void encodeTargetAddress(uint64_t &Word, const MemoryAddress &M,
                         unsigned Generation);
/// An address in the constant file. \p IsLoad: a load fills it.
void encodeConstantAddress(uint64_t &Word, const MemoryAddress &M, bool IsLoad);

} // namespace Asm
} // namespace KGPU
} // namespace llvm

#endif // KCLC_ASSEMBLY_ENCODE_ADDRESSWORDS_H
