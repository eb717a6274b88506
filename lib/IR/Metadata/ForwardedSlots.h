//===- ForwardedSlots.h - Slots that a block's kernel hands on --*- C++ -*-===//
//
// Whoever starts a block names its images and samplers by their slots in the
// kernel that the host has started: the runtime knows no other. The kernel of a
// block has them in slots of its own. In case it starts further blocks, each
// has the first kernel's slot beside it, as a parameter that holds a number.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_IR_METADATA_FORWARDEDSLOTS_H
#define KCLC_IR_METADATA_FORWARDEDSLOTS_H

namespace llvm {
class Argument;

namespace KGPU {
/// \p Slot belongs to the image or sampler \p Resource of the same kernel.
void setHandedSlot(Argument &Resource, const Argument &Slot);
/// Null in kernels that are no block's.
Argument *getHandedSlot(const Argument &Resource);
} // namespace KGPU
} // namespace llvm

#endif // KCLC_IR_METADATA_FORWARDEDSLOTS_H
