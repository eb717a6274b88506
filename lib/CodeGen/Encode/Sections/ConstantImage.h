//===- ConstantImage.h - Convert constants to bytes and registers ---------===//
//
// Program objects contain constants in two forms: as bytes that the runtime
// copies into memory, and as contents of constant registers.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_ENCODE_SECTIONS_CONSTANTIMAGE_H
#define KCLC_CODEGEN_ENCODE_SECTIONS_CONSTANTIMAGE_H

#include "llvm/IR/DataLayout.h"
#include <string>
#include <vector>

namespace llvm {
class Constant;
class GlobalValue;

/// A relocation in the bytes of a constant that contains the address of a
/// global. The word at \p Location contains an offset: the runtime adds the
/// address of \p Target to it.
struct KGPURelocation {
  const GlobalValue *Target;
  uint32_t Location; ///< In bytes.
};

/// Returns the bytes of \p C in memory, padded to a multiple of 4. If
/// \p Relocations is null, \p C must not contain addresses of globals.
std::string getMemoryImage(const Constant &C, const DataLayout &DL,
                           std::vector<KGPURelocation> *Relocations = nullptr);

/// Returns the contents of constant registers for \p C, padding included: its
/// bytes in memory, as words of 32 bits. If its elements have at most 16 bits,
/// they are in half registers, and each value has 16 bits. \p WidenHalf
/// converts half-precision numbers to the bits of floats.
std::vector<uint32_t> getRegisterImage(const Constant &C, const DataLayout &DL,
                                       bool WidenHalf = false);

} // namespace llvm

#endif // KCLC_CODEGEN_ENCODE_SECTIONS_CONSTANTIMAGE_H
