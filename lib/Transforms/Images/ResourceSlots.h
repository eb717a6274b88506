//===- ResourceSlots.h - Assign slots to images and samplers ----*- C++ -*-===//
//
// Images, samplers and some buffers are accessed by the index of their
// descriptor in a table, their slot. This class assigns the slots of a kernel.
// The hardware has separate tables for
// - samplers,
// - textures: read-only images, and buffers that are read through the texture
//   cache,
// - other images,
// - constant buffers, from which a kernel loads data to constant registers.
//
// If resources are bindless, these are consecutive parts of a single table, in
// this order. In each table, arguments get their slots in order. Samplers that
// are constants follow those that are arguments.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_TRANSFORMS_IMAGES_RESOURCESLOTS_H
#define KCLC_TRANSFORMS_IMAGES_RESOURCESLOTS_H

#include "IR/Metadata/ResourceMetadata.h"
#include "llvm/ADT/DenseMap.h"
#include "llvm/ADT/Optional.h"

namespace llvm {
class Argument;
class CallInst;
class Twine;
class Value;

namespace KGPU {

/// The resource that \p V refers to, without casts.
const Value *findResource(const Value *V);

/// Whether \p Call returns the slot of a sampler. Kernels pass it to OpenCL
/// blocks that they enqueue on the device.
bool isSamplerQuery(const CallInst &Call);

/// Assigns slots to the resources of a kernel.
class CLResourceAllocator {
public:
  CLResourceAllocator(Function &Kernel, bool IsBindless);

  // The slot of the resource that an operand refers to. The hardware can't
  // select a resource at run time: a program that does gets an error, and these
  // return none.
  Optional<unsigned> getImageSlot(const Value *Operand) const;
  Optional<unsigned> getSamplerSlot(const Value *Operand) const;
  /// The slot of a sampler that the kernel passes to an OpenCL block, which it
  /// enqueues on the device. The runtime needs the slot that the sampler has in
  /// the kernel that the host has launched. If \p Kernel is itself such a
  /// block, it receives that slot as an argument. Returns null after an error.
  Value *getSamplerNumber(const Value *Operand) const;
  /// None if the buffer has no slot.
  Optional<unsigned> getConstantBufferSlot(const Value *Operand) const;

  /// Records the slots in metadata for instruction selection and the runtime.
  void finish() const;

private:
  enum Table : unsigned {
    Samplers,
    Textures,
    WritableImages,
    ConstantBuffers,
    NumTables
  };
  struct TableEntry {
    Table In;
    unsigned Number;
  };

  void assignSlot(const Argument &A);
  void assignSamplerSlot(const CallInst &Call);
  void checkCounts() const;
  unsigned getSlot(TableEntry P) const;
  void reportError(const Twine &Message) const;

  Function &Kernel;
  const bool IsBindless;
  unsigned Counts[NumTables] = {};
  DenseMap<const Value *, TableEntry> Arguments;
  SmallVector<OpenCLSamplerLiteral, 4> Literals;
};

} // namespace KGPU
} // namespace llvm

#endif // KCLC_TRANSFORMS_IMAGES_RESOURCESLOTS_H
