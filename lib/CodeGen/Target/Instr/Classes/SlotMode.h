//===- SlotMode.h - Where loads and stores name their resource --*- C++ -*-===//

#ifndef KCLC_CODEGEN_TARGET_INSTR_CLASSES_SLOTMODE_H
#define KCLC_CODEGEN_TARGET_INSTR_CLASSES_SLOTMODE_H

namespace llvm::KGPU {

/// The mode of source 2 of an image, buffer or constant access. Textures have
/// ISA_TEX_SRC2_MODE.
enum SlotMode : unsigned {
  SlotInWord = 0,
  SlotOfAll = 1,   ///< in a register, and no lane has another one
  SlotOfLane = 2,  ///< in a register
  BindlessSlot = 4 ///< to be added: the slot counts from a base
};

} // namespace llvm::KGPU

#endif // KCLC_CODEGEN_TARGET_INSTR_CLASSES_SLOTMODE_H
