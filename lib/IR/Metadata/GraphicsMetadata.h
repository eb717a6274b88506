//===- GraphicsMetadata.h - What only graphics modules have -----*- C++ -*-===//
//
// Producers of graphics modules give each buffer an address space of its own.
// Metadata says which variable stands for it, and lists say which variables are
// buffers and which constant buffers. Kernels have none of this.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_IR_METADATA_GRAPHICSMETADATA_H
#define KCLC_IR_METADATA_GRAPHICSMETADATA_H

#include <array>
#include <cstdint>

namespace llvm {
class GlobalVariable;
class Module;
class Value;

namespace KGPU {

/// The variable behind the named address space that \p Pointer points into;
/// null for a pointer into an ordinary one.
const GlobalVariable *getNamedVariable(const Module &M, const Value &Pointer);

bool isInBuffer(const Module &M, const Value &Pointer);
bool isInConstantBuffer(const Module &M, const Value &Pointer);

/// What the program object says of a pixel shader. The first word is a set of
/// flags, the others are carried from the module's producer.
using PixelShaderInfo = std::array<uint32_t, 12>;
/// All 0 if the module says nothing.
PixelShaderInfo getPixelShaderInfo(const Module &M);
/// An internal error if \p M is no pixel shader.
void addPSMetadataFlags(Module &M, uint32_t Flags);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_IR_METADATA_GRAPHICSMETADATA_H
