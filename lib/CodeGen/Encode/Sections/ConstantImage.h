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

/// An address in an image. The word at \p Location is the offset from
/// \p Target, to which the runtime adds the target's address.
struct KGPURelocation {
  const GlobalValue *Target;
  uint32_t Location; ///< In bytes.
};

/// Returns the bytes of \p C in memory, padded to a multiple of 4. If
/// \p Relocations is null, an address of a global in \p C ends the request.
std::string getMemoryImage(const Constant &C, const DataLayout &DL,
                           std::vector<KGPURelocation> *Relocations = nullptr);

/// Returns the contents of registers for \p C: one register for each scalar,
/// and for each scalar-sized gap between scalars. Scalars of up to 16 bits get
/// half registers. With \p WidenHalf, these contain the bits of half-precision
/// numbers converted to float.
std::vector<uint32_t> getRegisterImage(const Constant &C, const DataLayout &DL,
                                       bool WidenHalf = false);

} // namespace llvm

#endif // KCLC_CODEGEN_ENCODE_SECTIONS_CONSTANTIMAGE_H
