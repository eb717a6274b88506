//===- Records.h - Program properties that a text declares ------*- C++ -*-===//
//
// Most declarations with one operand set a number. Those with more operands
// append an entry to a table, usually a record as program objects have it.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_ASSEMBLY_DECLARE_RECORDS_H
#define KCLC_ASSEMBLY_DECLARE_RECORDS_H

#include "Formats/ObjectFormat.h"
#include "llvm/ADT/Optional.h"
#include "llvm/ADT/StringMap.h"
#include <array>
#include <vector>

namespace llvm {
namespace KGPU {
namespace Asm {

struct DeclaredNumber {
  uint32_t Value = 0;
  StringRef Label; ///< Replaces Value if it isn't empty.
};

/// A texture or a writable buffer. ReturnType and Dimension are encoded as in
/// the table of keywords.
struct ResourceEntry {
  uint32_t Index = 0, ReturnType = 0, Dimension = 0, StructByteStride = 0;
};

/// The constant register with the address of a writable buffer.
struct DXUAVBaseAddr {
  uint32_t Index = 0, Register = 0;
};

struct ShaderRecords {
  /// Indexed by the declaration's name in tables/operations.txt. Keywords are
  /// stored as their encoding.
  StringMap<DeclaredNumber> Numbers;

  std::vector<KGPUSymbolRecord> Inputs, Outputs, Uniforms, Internals;
  std::vector<KGPUConstTable> Constants;
  std::vector<KGPUObjConstBuffer> ConstantBuffers;
  std::vector<KGPUInitialTextureEntry> InitialTextures;
  std::vector<ResourceEntry> Textures, WritableBuffers;
  std::vector<DXUAVBaseAddr> BufferAddresses;
  /// The contents of a constant buffer.
  std::vector<std::array<KGPUObj::u32, 4>> ImmediateBuffer;

  /// A program object whose code is to be replaced with the assembled text.
  Optional<std::string> BaseObject;

  Optional<uint32_t> get(StringRef Declaration) const {
    const auto Number = Numbers.find(Declaration);
    return Number == Numbers.end() ? None
                                   : Optional<uint32_t>(Number->second.Value);
  }
};

} // namespace Asm
} // namespace KGPU
} // namespace llvm

#endif // KCLC_ASSEMBLY_DECLARE_RECORDS_H
