//===- ResourceSlots.h - The places of a kernel's images and samplers -----===//
//
// The hardware has one table for samplers, one for textures, which are only
// read, one for images that are written, and one for buffers that sub-groups
// copy constants from. A chip with bindless resources has them all in one
// table, in this order. Arguments take slots in their order; the samplers that
// the source defines follow those of arguments.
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

/// The argument or constant behind an operand.
const Value *findResource(const Value *V);

/// Whether \p Call asks for the slot of a sampler.
bool isSamplerQuery(const CallInst &Call);

/// Numbers the resources of one kernel.
class CLResourceAllocator {
public:
  CLResourceAllocator(Function &Kernel, bool IsBindless);

  // The slots of operands that name a resource. The hardware cannot choose one
  // at run time: such a program gets an error, and no slot.
  Optional<unsigned> getImageSlot(const Value *Operand) const;
  Optional<unsigned> getSamplerSlot(const Value *Operand) const;
  /// What a command for the runtime calls a sampler: its slot in the kernel
  /// that the host has started. Null after an error.
  Value *getSamplerNumber(const Value *Operand) const;
  /// None if the hardware does not know the buffer by a slot.
  Optional<unsigned> getConstantBufferSlot(const Value *Operand) const;

  /// Writes the slots down for instruction selection and for the runtime.
  void finish() const;

private:
  enum Table : unsigned {
    Samplers,
    Textures,
    WritableImages,
    ConstantBuffers,
    NumTables
  };
  struct Place {
    Table In;
    unsigned Number;
  };

  void placeArgument(const Argument &A);
  void placeSampler(const CallInst &Call);
  void checkCounts() const;
  unsigned getSlot(Place P) const;
  void reportError(const Twine &Message) const;

  Function &Kernel;
  const bool IsBindless;
  unsigned Counts[NumTables] = {};
  DenseMap<const Value *, Place> Arguments;
  SmallVector<OpenCLSamplerLiteral, 4> Literals;
};

} // namespace KGPU
} // namespace llvm

#endif // KCLC_TRANSFORMS_IMAGES_RESOURCESLOTS_H
