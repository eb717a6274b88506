//===- TEXInstrInfo.h - Texture, gradient and image instructions ----------===//
//
// Queries for the instruction class TEX: samples, gathers, gradients and other
// instructions of the texture unit. They identify kinds of instructions, and
// read or change the operands for texture and sampler.
//
// The last operands of these instructions are, from the end:
//   the modifier word, which begins with the mask of written components;
//   a predicate, in predicated instructions;
//   a value for the address register A1, in instructions that use it;
//   in bindless instructions, an operand with the modes of sources 1 and 2;
//   before it the sampler base, and before that the texture base;
//   the sampler attributes, in instructions that have them.
// The identifiers of texture and sampler precede these. Queries for them also
// accept ITEX and ITEXMUL, pseudo instructions for samples that the pixel
// interpolator executes.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_TARGET_INSTR_CLASSES_TEXINSTRINFO_H
#define KCLC_CODEGEN_TARGET_INSTR_CLASSES_TEXINSTRINFO_H

#include "CodeGen/Target/Instr/KGPUInstrInfoBase.h"
#include "Formats/HardwareOpcodes.h"

namespace llvm {

/// How source 2 identifies texture and sampler: by the slots to which the
/// runtime binds them, or in bindless modes relative to one or two bases. The
/// second base can be in the address register A1. In UNIFORM modes all lanes
/// use the same texture and sampler.
enum ISA_TEX_SRC2_MODE : uint8_t {
  ISA_TEX_SRC2_MODE_SLOT_UNIFORM = 0, ///< also immediates
  ISA_TEX_SRC2_MODE_BINDLESS_2BASE_UNIFORM = 1,
  ISA_TEX_SRC2_MODE_BINDLESS_1BASE = 2,
  ISA_TEX_SRC2_MODE_BINDLESS_2BASE = 3,
  ISA_TEX_SRC2_MODE_SLOT = 4,
  ISA_TEX_SRC2_MODE_BINDLESS_1BASE_UNIFORM = 5,
  ISA_TEX_SRC2_MODE_BINDLESS_1BASE_IMM = 6,
  ISA_TEX_SRC2_MODE_BINDLESS_2BASE_IMM = 7
};

/// Fields of the sampler attributes.
struct SamplerAttrs {
  static constexpr BitField Projected{1};
  static constexpr BitField HasOffset{2};
  static constexpr BitField IsArray{3};
  static constexpr BitField IsCube{5};
  static constexpr BitField Is3D{6};
  static constexpr BitField Is2D{7};
  static constexpr BitField Is1D{8};
  static constexpr BitField IsSigned{10};
  static constexpr BitField Shadow{11};
  static constexpr BitField ChecksResidency{12};
  static constexpr BitField Clamp{13};
  static constexpr BitField IsLinear{16}; ///< gathers from one row
  static constexpr BitField OffsetKind{19, 2};
  static constexpr BitField Forms[3] = {{23}, {24}, {25}};

  static bool isCubeOr3D(uint64_t Attrs) {
    return IsCube.get(Attrs) || Is3D.get(Attrs);
  }
};

struct TEXInstrInfo {
  /// The class of a sample, on which the meaning of source 1's mode depends.
  enum Src1ModeClass : uint8_t {
    SampleWithLod = 1,
    Sample = 3,
    SampleWithOffset = 4
  };

  // Classes of instructions.
  /// Whether \p K is a sample with integer coordinates.
  static bool isISAMInst(InstrKind K) { return isISA(K, TEX_ISAM, TEX_ISAMM); }
  /// Whether \p K gathers one component of four texels.
  static bool isGATInst(InstrKind K) {
    return isISA(K, TEX_GATHER4R, TEX_GATHER4A);
  }
  static bool isSAMGPInst(InstrKind K) {
    return K.isIn(KGPU::Family::SampleGatherPixel);
  }
  /// The operand of such an instruction with the number of its pixel.
  static unsigned getPixelOperand(const MachineInstr &MI) {
    return MI.getNumExplicitOperands() -
           (InstrKind(MI).has(KGPU::TEX::Bindless) ? 6 : 3);
  }
  static bool isISamWithImmOffset(InstrKind K) {
    return K.isIn(KGPU::Family::SampleIntCoordsOffset);
  }
  static bool isDSPPGradient(InstrKind K) {
    return K.isIn(KGPU::Family::GradientPixelPair);
  }
  /// Whether the instruction needs the level of detail, and with it all pixels
  /// of a quad. Sets \p PerPixel for fine derivatives, and doesn't change it
  /// for other instructions.
  static bool isLodEnableTexture(InstrKind K, bool &PerPixel);

  // Operands. These return null if the instruction has none.
  static const MachineOperand *getTextureID(const MachineInstr &MI);
  static const MachineOperand *getSamplerID(const MachineInstr &MI);
  static const MachineOperand *getPixelID(const MachineInstr &MI);
  /// The identifier of the second image of image-processing instructions
  /// (ImageProcessing.cpp).
  static const MachineOperand *getWeightID(const MachineInstr &MI);
  // Only for bindless instructions.
  static const MachineOperand &getTexBaseID(const MachineInstr &MI) {
    return fromTail(MI, 4);
  }
  static const MachineOperand &getSamBaseID(const MachineInstr &MI) {
    return fromTail(MI, 3);
  }

  static bool hasSamplerAttrs(InstrKind K) { return K.has(KGPU::TEX::Attrs); }
  /// Returns 0 if the instruction has no sampler attributes.
  static uint64_t getSamplerAttrs(const MachineInstr &MI);
  static int getImmOffsetOperandIndex(unsigned Opcode);
  /// Returns the data type of the result registers.
  static unsigned getDstDataType(const MachineInstr &MI);

  /// Whether operand \p Source may be a uniform register: only those of source
  /// 1, and on some chips of source 2, but not coordinates.
  static bool canBeUniform(const MachineInstr &MI,
                           const MachineOperand &Source);

  // The mode operand.
  static bool canUseSrc1Mode(InstrKind K) {
    return isISA(K, TEX_ISAM, TEX_ISAML) || isISA(K, TEX_SAM, TEX_SAM) ||
           isISA(K, TEX_SAML, TEX_SAML) || isGATInst(K);
  }
  static bool isBindless(const MachineInstr &MI) { return getMode(MI) & 3; }
  static ISA_TEX_SRC2_MODE getSrc2Mode(const MachineInstr &MI);
  /// Whether the mode requires that all lanes use the same texture and sampler.
  static bool hasUniformIDs(const MachineInstr &MI);
  /// Changes the mode so that texture and sampler may differ between lanes.
  static void setDivergentIDs(MachineInstr &MI);
  /// Whether a bindless access reads its second base from A1.
  static bool readsBaseFromA1(const MachineInstr &MI);
  static unsigned getSrc1Mode(const MachineInstr &MI);
  static Src1ModeClass getSrc1ModeClass(const MachineInstr &MI);
  static void setSrc1Mode(MachineInstr &MI, Src1ModeClass Class, unsigned Mode);

  static bool isPredicated(InstrKind K) { return K.has(KGPU::TEX::Predicated); }

private:
  static bool isISA(InstrKind K, unsigned First, unsigned Last) {
    return K.getClass() == KIC_TEX && K.getISAOpcode() >= First &&
           K.getISAOpcode() <= Last;
  }
  /// Returns the N-th operand from the end, not counting predicate and A1
  /// value.
  static const MachineOperand &fromTail(const MachineInstr &MI, unsigned N);
  static uint32_t getMode(const MachineInstr &MI) {
    return fromTail(MI, 2).getImm();
  }
};

} // namespace llvm

#endif // KCLC_CODEGEN_TARGET_INSTR_CLASSES_TEXINSTRINFO_H
