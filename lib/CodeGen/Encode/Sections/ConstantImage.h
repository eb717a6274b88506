//===- ConstantImage.h - Encode initial values of constants -----*- C++ -*-===//
//
// Encodes IR constants for the program object, which contains them in two
// forms: as bytes that the runtime copies into memory, with relocations for
// addresses of globals, and as the initial values of constant registers.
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

/// Returns the initial values of the constant registers that contain \p C,
/// padding included, one for each register. These are full registers with 32
/// bits of \p C each, or half registers with 16 bits if its elements have at
/// most 16 bits.
std::vector<uint32_t> getRegisterImage(const Constant &C, const DataLayout &DL);

} // namespace llvm

#endif // KCLC_CODEGEN_ENCODE_SECTIONS_CONSTANTIMAGE_H
