//===- ForwardedSlots.cpp - Resource slots for nested enqueues ------------===//

#include "IR/Metadata/ForwardedSlots.h"
#include "llvm/ADT/StringExtras.h"
#include "llvm/IR/Function.h"

using namespace llvm;

static constexpr StringLiteral Name = "kgpu-handed-slot";

void KGPU::setForwardedSlot(Argument &Resource, const Argument &Slot) {
  Resource.addAttr(
      Attribute::get(Resource.getContext(), Name, utostr(Slot.getArgNo())));
}

Argument *KGPU::getForwardedSlot(const Argument &Resource) {
  const Function &Kernel = *Resource.getParent();
  unsigned Number;
  return Kernel.getAttributes()
                 .getParamAttr(Resource.getArgNo(), Name)
                 .getValueAsString()
                 .getAsInteger(10, Number)
             ? nullptr
             : Kernel.getArg(Number);
}
