//===- GraphicsMetadata.h - Memory of graphics modules ----------*- C++ -*-===//
//
// Producers of graphics modules give each buffer an address space of its own.
// Metadata says which variable stands for it, and lists say which variables are
// buffers and which constant buffers. Kernels have none of this.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_IR_GRAPHICSMETADATA_H
#define KCLC_IR_GRAPHICSMETADATA_H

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

} // namespace KGPU
} // namespace llvm

#endif // KCLC_IR_GRAPHICSMETADATA_H
