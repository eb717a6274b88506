//===- ConstantImage.h - The value of a constant as data ------------------===//
//
// Constants reach the device in two forms: as bytes that the runtime copies
// into memory, and as the contents of constant registers.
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

/// An address inside an image. The word at \p Location holds the offset from
/// \p Target; the runtime adds the target's address.
struct KGPURelocation {
  const GlobalValue *Target;
  uint32_t Location; ///< bytes
};

/// The bytes of \p C in memory, up to a multiple of 4. Without \p Relocations
/// the address of a global inside \p C ends the request: nobody would fill it
/// in.
std::string getMemoryImage(const Constant &C, const DataLayout &DL,
                           std::vector<KGPURelocation> *Relocations = nullptr);

/// What registers hold for \p C: one register for each scalar and for each gap
/// of a scalar's size between them. Scalars of up to 16 bits go to half
/// registers; \p WidenHalf gives halves the bits of a float instead.
std::vector<uint32_t> getRegisterImage(const Constant &C, const DataLayout &DL,
                                       bool WidenHalf = false);

} // namespace llvm

#endif // KCLC_CODEGEN_ENCODE_SECTIONS_CONSTANTIMAGE_H
