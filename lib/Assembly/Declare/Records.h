//===- Records.h - What a text declares of its program ----------*- C++ -*-===//
//
// Declarations leave no instruction. Those with one operand give a program a
// number, which a later one of the same name replaces. The others append an
// entry to a table, which is the record that a program object has for it.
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
  StringRef Label; ///< that stands for the number, if there is one
};

/// A texture or a writable buffer. Types and dimensions have the numbers of
/// their keywords.
struct ResourceEntry {
  uint32_t Index = 0, ReturnType = 0, Dimension = 0, StructByteStride = 0;
};

/// The constant register that holds the address of a writable buffer.
struct DXUAVBaseAddr {
  uint32_t Index = 0, Register = 0;
};

struct ShaderRecords {
  /// By the names that declarations have in tables/operations.txt. Keywords
  /// count as their numbers. What no declaration says is not there.
  StringMap<DeclaredNumber> Numbers;

  std::vector<KGPUSymbolRecord> Inputs, Outputs, Uniforms, Internals;
  std::vector<KGPUConstTable> Constants;
  std::vector<KGPUObjConstBuffer> ConstantBuffers;
  std::vector<KGPUInitialTextureEntry> InitialTextures;
  std::vector<ResourceEntry> Textures, WritableBuffers;
  std::vector<DXUAVBaseAddr> BufferAddresses;
  /// A constant buffer whose contents stand in the text.
  std::vector<std::array<KGPUObj::u32, 4>> ImmediateBuffer;

  /// A whole program object, whose code the text replaces.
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
