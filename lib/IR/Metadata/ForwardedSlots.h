//===- ForwardedSlots.h - Resource slots for nested enqueues ----*- C++ -*-===//
//
// A kernel that enqueues a block passes images and samplers by their slots in
// the kernel that the host launched, since the runtime knows no others. In the
// kernel of the block they have other slots. So that it can enqueue further
// blocks, it gets the original slot as an additional integer argument for each.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_IR_METADATA_FORWARDEDSLOTS_H
#define KCLC_IR_METADATA_FORWARDEDSLOTS_H

namespace llvm {
class Argument;

namespace KGPU {
/// Records \p Slot as the argument with the original slot of \p Resource, an
/// image or sampler.
void setForwardedSlot(Argument &Resource, const Argument &Slot);
/// Returns null unless the kernel is that of a block.
Argument *getForwardedSlot(const Argument &Resource);
} // namespace KGPU
} // namespace llvm

#endif // KCLC_IR_METADATA_FORWARDEDSLOTS_H
