//===- InstructionWord.h - Bit fields of machine instructions ---*- C++ -*-===//
//
// An instruction has 64 bits. Its class, a KGPUInstrClass, determines the
// meaning of the other fields.
//
// Register fields encode component c of general register n as 4n + c (0 to
// 191). Uniform registers start at 192; RegisterNumber has the special ones.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_FORMATS_INSTRUCTIONWORD_H
#define KCLC_FORMATS_INSTRUCTIONWORD_H

#include "Support/BitField.h"

/// The generations of the encoding, as stored in program objects.
enum EncodingGeneration : uint32_t { Mk4 = 3, Mk5 = 4, Mk6 = 5 };

/// The encodings of the instruction classes, followed by the classes of
/// instructions without an encoding.
enum KGPUInstrClass : uint8_t {
  KIC_FLOW,
  KIC_MOV, ///< Moves and conversions.
  KIC_ALU2,
  KIC_ALU3,
  KIC_EFU, ///< Special functions.
  KIC_TEX,
  KIC_LDST,
  KIC_SYNC,
  KIC_INTERNAL,
  KIC_VECTOR
};

/// Register encodings that aren't general registers.
namespace RegisterNumber {
constexpr unsigned FirstUniform = 192;
constexpr unsigned CycleCounter = 242;
constexpr unsigned A0 = 244;
constexpr unsigned A1 = 245;
constexpr unsigned FirstPredicate = 248;
constexpr unsigned FirstUniformPredicate = 244;
} // namespace RegisterNumber

/// The type of a 12-bit source, in instructions with a separate field for it.
enum class SourceType : unsigned { Register = 0, Constant = 1, Immediate = 2 };

/// Bits in the encoding of a 12-bit source.
namespace SourceValue {
constexpr BitField Immediate{0, 11}; ///< Signed.
constexpr BitField RelativeOffset{0, 10};
constexpr unsigned LastUse = 0x400;  ///< Kill flag of a general register.
constexpr unsigned Relative = 0x800; ///< General register a0 + offset.
constexpr unsigned RelativeConst = 0xC00;
constexpr unsigned NamedFloat = 0x800; ///< Index of a named constant.
constexpr unsigned NamedHalf = 0xC00;
// Immediates of three-source instructions, on chips that support them.
constexpr unsigned SmallImmediate = 0x600; ///< Signed, 8 bits.
constexpr unsigned SmallNamedFloat = 0x700;
constexpr unsigned SmallNamedHalf = 0x780;
// Operands in local memory.
constexpr unsigned LocalDirect = 0x100;
constexpr unsigned LocalRelative = 0xA00;
} // namespace SourceValue

/// Fields of all or most classes.
struct CInstrIsa {
  static constexpr BitField Class{61, 3};
  static constexpr BitField Sync{60};
  static constexpr BitField JoinPoint{59};
  // Except textures, loads and stores.
  static constexpr BitField SyncShort{44};
  // Moves and ALU instructions.
  static constexpr BitField Unlock{45};
  static constexpr BitField Repeat{40, 2};
  static constexpr BitField Dst{32, 8};
};

struct CInstrIsaFLOW : CInstrIsa {
  /// Signed, in instructions, relative to this one.
  static constexpr BitField Target{0, 32};
  static constexpr BitField ConstIdx{32, 5};
  static constexpr BitField BrType{37, 3};
  static constexpr BitField NopCount{40, 3};
  static constexpr BitField WavePairSplit{40, 2}; ///< Conditional branches.
  static constexpr BitField Src1Neg{45};
  static constexpr BitField Src1Comp{46, 2};
  static constexpr BitField OpCodeHigh{49};
  static constexpr BitField ToRegister{50};
  static constexpr BitField Src0Neg{52};
  static constexpr BitField Src0Comp{53, 2};
  static constexpr BitField OpCode{55, 4};
  /// Returns all bits of the opcode, a FLOW_OPCODE.
  static constexpr unsigned getOpCode(uint64_t Word) {
    return OpCode.get(Word) | OpCodeHigh.get(Word) << 4;
  }
  // NOP only.
  static constexpr BitField NopFlags[3] = {{32}, {33}, {34}};
  static constexpr BitField NopFlag48{48};
};

struct CInstrIsaMOV : CInstrIsa {
  static constexpr BitField Src{0, 32};
  static constexpr BitField Sat{42};
  static constexpr BitField Src0Rpt{43};
  static constexpr BitField DstType{46, 3};
  static constexpr BitField DstRel{49};
  static constexpr BitField SrcType{50, 3};
  static constexpr BitField SrcClass{53, 2}; ///< A SourceType.
  static constexpr BitField Round{55, 2};
  static constexpr BitField OpCode{57, 2};
  // Moves of several registers: each byte of the source is a register.
  static constexpr BitField Register[4] = {{0, 8}, {8, 8}, {16, 8}, {24, 8}};
  static constexpr BitField Form{40, 2};
  // Range checks of moves to the address register.
  static constexpr BitField LowBound{14, 9};
  static constexpr BitField HighBound{23, 9};
  // Moves between lanes.
  static constexpr BitField ShiftAmount{23, 7};
  static constexpr BitField ShiftKind{30, 2}; ///< 2: immediate, 3: a0.
};

struct CInstrIsaALU2 : CInstrIsa {
  static constexpr BitField Src[2] = {{0, 12}, {16, 12}};
  static constexpr BitField SrcType[2] = {{12, 2}, {28, 2}};
  static constexpr BitField SrcMod[2] = {{14, 2}, {30, 2}};
  static constexpr BitField SrcRpt[2] = {{43}, {51}};
  static constexpr BitField Sat{42};
  static constexpr BitField DstConvert{46}; ///< To the other precision.
  static constexpr BitField EndInput{47};
  static constexpr BitField Cond{48, 3};
  static constexpr BitField Full{52};
  static constexpr BitField OpCode{53, 6};
};

/// Source 1 has only 8 bits, and can't be a constant register.
struct CInstrIsaALU3 : CInstrIsa {
  static constexpr BitField Src[3] = {{0, 12}, {47, 8}, {16, 12}};
  static constexpr BitField Src0Const{12};
  static constexpr BitField Src2Const{28};
  static constexpr BitField OpCodeHigh{13};
  static constexpr BitField SrcNeg[3] = {{14}, {30}, {31}};
  static constexpr BitField SrcRpt[3] = {{43}, {15}, {29}};
  static constexpr BitField Sat{42};
  static constexpr BitField DstConvert{46};
  static constexpr BitField OpCode{55, 4};
};

struct CInstrIsaEFU : CInstrIsa {
  static constexpr BitField Src[2] = {{0, 12}, {16, 12}};
  static constexpr BitField Src0Const{12};
  static constexpr BitField SrcMod[2] = {{14, 2}, {30, 2}};
  static constexpr BitField SrcRpt[2] = {{43}, {51}};
  static constexpr BitField DstConvert{46};
  static constexpr BitField Full{52};
  static constexpr BitField OpCode{53, 6};
};

struct CInstrIsaSYNC : CInstrIsa {
  static constexpr BitField SyncAttr{51, 2}; ///< Fences. 1: loads, 2: stores.
  static constexpr BitField GlobalFence{53};
  static constexpr BitField MemTypeFlag{54}; ///< Memory other than local.
  static constexpr BitField OpCode{55, 4};
  // Sampling rates.
  static constexpr BitField Rate0{51, 2};
  static constexpr BitField Rate1{34, 2};
  static constexpr BitField Rate3{32, 2};
  static constexpr BitField BlockID{38, 2};
  // Register aliases.
  static constexpr BitField AliasValue{0, 32};
  static constexpr BitField AliasHalf{0, 16};
  static constexpr BitField AliasGroup{40, 4};
  static constexpr BitField NextWrites{45};
  static constexpr BitField AliasFlag46{46};
  static constexpr BitField IsRT{47};
  static constexpr BitField AliasType{48, 5};
  static constexpr BitField AliasCount{53, 2};
  static constexpr BitField AliasInteger{48};
  static constexpr BitField AliasFull{50};
  static constexpr BitField AliasConstant{51};
  static constexpr BitField AliasImmediate{52};
  static constexpr BitField AliasRegisters[4] = {
      {0, 8}, {8, 8}, {16, 8}, {24, 8}};
  static constexpr BitField AliasConstants[2] = {{0, 12}, {12, 12}};
  // Queues.
  static constexpr BitField Mask{0, 4};
};

/// Loads and stores have a dozen formats; most fields have a second meaning in
/// some of them.
struct CInstrIsaLDST : CInstrIsa {
  static constexpr BitField Src0Rel{0};
  static constexpr BitField Src0{1, 8};
  static constexpr BitField Src0Hi{9, 5};
  static constexpr BitField Src0Addr{14, 8};
  static constexpr BitField Src0Imm{22};
  static constexpr BitField Src1Imm{23};
  static constexpr BitField Src1{24, 8};
  static constexpr BitField DstRel{40};
  static constexpr BitField DstAddr{41, 8};
  static constexpr BitField LdstType{49, 3};
  static constexpr BitField DstMode{52};
  static constexpr BitField Src2Type{53}; ///< (ul) if there is no source 2.
  static constexpr BitField OpCode{54, 5};
  // Extended formats: OpCode is 0, and the opcode is in the bits of Src0Addr.
  static constexpr BitField ExtendedOpCode{14, 6};
  static constexpr BitField Base{1, 5};
  /// With an offset, or for bases below 8.
  static constexpr BitField BaseLow{1, 3};
  static constexpr BitField Src2Mode{6, 3};
  static constexpr BitField Src2Register{6, 2}; ///< 0: immediate.
  static constexpr BitField Dimension{9, 2};
  static constexpr BitField Typed{11};
  static constexpr BitField DataLength{12, 2};
  static constexpr BitField BaseHigh{20};
  static constexpr BitField Flag21{21};
  static constexpr BitField AccessKind{30, 2};
  // Global accesses of 1 to 4 elements.
  static constexpr BitField Count{24, 3};
  static constexpr BitField NoSharing{29};
  // The complete offset in formats that use no other field below bit 14.
  static constexpr BitField Src0Wide{1, 13};
  /// 0: local, 1: global, 2: generic.
  static constexpr BitField AtomicMemory{52, 2};
  // Base register, index register and a 9-bit offset.
  static constexpr BitField ConstBaseHi{9, 3};
  static constexpr BitField OffsetBit8{12};
  static constexpr BitField ConstBase{13};
  // Base and index register on chips whose offsets count elements, and whose
  // base can't be a constant register. The index counts vectors of 2^IndexShift
  // elements.
  static constexpr BitField IndexedElement{9, 3};
  static constexpr BitField IndexShift{12, 2};
  // Image accesses with an immediate offset.
  static constexpr BitField OffsetLow{54, 5};
  static constexpr BitField OffsetHigh{4, 2};
  static constexpr BitField VectorLength{54, 5};
  // Shuffles.
  static constexpr BitField ShuffleWidth{41, 4};
  static constexpr BitField ShuffleMode{45, 4};
};

struct CInstrIsaTEX : CInstrIsa {
  static constexpr BitField Full{0};
  static constexpr BitField Src0{1, 8};
  static constexpr BitField Src1{9, 12};
  static constexpr BitField Src34En{17};
  static constexpr BitField Flag18{18};
  static constexpr BitField SampTex{21, 8};
  static constexpr BitField Sampler{21, 4};
  static constexpr BitField Texture{25, 4};
  /// Without a mode for source 2.
  static constexpr BitField TextureSlot{25, 7};
  static constexpr BitField Src2Mode{29, 3};
  static constexpr BitField Bindless{29, 2}; ///< In modes with a base.
  static constexpr BitField WrMask{40, 4};
  static constexpr BitField FeedbackIndex{40, 3}; ///< If Feedback is set.
  static constexpr BitField Feedback{43};
  static constexpr BitField DstType{44, 3};
  static constexpr BitField Src1Const{47};
  static constexpr BitField Flag48{48};
  static constexpr BitField Flag49{49};
  static constexpr BitField Flag50{50};
  static constexpr BitField Src2En{51};
  static constexpr BitField OffsetEn{52};
  static constexpr BitField ProjEn{53};
  /// 1 and 2: registers, 3: immediate.
  static constexpr BitField Src1Mode{52, 2};
  static constexpr BitField OpCode{54, 5};
  /// Low bits of the image or shuffle mode. Flag18 is its third bit.
  static constexpr BitField Mode{19, 2};
  static constexpr BitField BaseLow{47};
  static constexpr BitField BaseMiddle{19, 2};
  static constexpr BitField BaseHigh{17};
  static constexpr BitField Offsets[2] = {{9, 4}, {13, 4}};
  static constexpr BitField BufferOffset{9, 8};
  static constexpr BitField Weight{9, 7};
};

#endif // KCLC_FORMATS_INSTRUCTIONWORD_H
