//===- SlotMode.h - How memory accesses find their resource -----*- C++ -*-===//

#ifndef KCLC_CODEGEN_TARGET_INSTR_CLASSES_SLOTMODE_H
#define KCLC_CODEGEN_TARGET_INSTR_CLASSES_SLOTMODE_H

namespace llvm::KGPU {

/// The mode of source 2, the slot of the resource, in image, buffer and
/// constant accesses. Texture instructions have ISA_TEX_SRC2_MODE.
enum SlotMode : unsigned {
  ImmediateSlot = 0, ///< an immediate
  UniformSlot = 1,   ///< in a register, uniform in the wave
  DivergentSlot = 2, ///< in a register, may differ between lanes
  BindlessSlot = 4   ///< added to the others: the slot is relative to a base
};

} // namespace llvm::KGPU

#endif // KCLC_CODEGEN_TARGET_INSTR_CLASSES_SLOTMODE_H
