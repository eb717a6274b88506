//===- Instruction.h - Decoded instructions -------------------------------===//

#ifndef KCLC_MODEL_INSTRUCTION_H
#define KCLC_MODEL_INSTRUCTION_H

#include "llvm/ADT/Optional.h"
#include <cstdint>
#include <string>

namespace model {

enum class Op : uint8_t {
#define OP(GROUP, NUMBER, NAME, TEXT) NAME,
#include "Ops.def"
#undef OP
  Unknown
};

enum class Class : uint8_t {
  Flow,
  Move,
  ALU2,
  ALU3,
  EFU,
  Texture,
  Memory,
  Sync
};

/// Types of values in registers and memory. Half registers have 16 bits, full
/// ones 32.
enum class DataType : uint8_t { F16, F32, U16, U32, S16, S32, S8Half, S8Full };
/// In memory, the last two types are bytes.
constexpr DataType MemoryU8 = DataType::S8Half, MemoryS8 = DataType::S8Full;

inline bool isFullType(DataType T) { return unsigned(T) & 1; }
inline DataType getFullType(DataType T) { return DataType(unsigned(T) | 1); }
inline bool isFloatType(DataType T) { return unsigned(T) < 2; }

enum class File : uint8_t {
  None,
  General,   ///< Per lane.
  Uniform,   ///< One value per wave.
  Constant,  ///< One value for the program.
  Predicate, ///< One bit per lane.
  A0,        ///< Per lane, for relative addressing.
  A1,        ///< One value per wave.
  Local,     ///< Elements of local memory, the same for all lanes.
  Immediate,
  Cycles ///< The clock.
};

/// How a shuffle computes the source lane. The values are encoded in the word.
enum class ShuffleMode : uint8_t {
  Index = 0,
  Xor = 1,
  Up = 2,
  Down = 3,
  RotateUp = 6,
  RotateDown = 7
};

struct Operand {
  File Kind = File::None;
  bool Full = true;
  /// Relative addressing: the register number is Number + a0.
  bool Relative = false;
  /// Each repetition uses the next register.
  bool Advances = false;
  bool Negate = false;
  bool Absolute = false;
  /// A predicate that the scalar unit writes for all lanes.
  bool OfWave = false;
  /// Register number in its file, in units of the operand's width.
  int32_t Number = 0;
  uint32_t Immediate = 0;
};

struct Rows {
  unsigned First, Last;
};

struct Instruction {
  Op Code = Op::Unknown;
  Class Kind = Class::Flow;
  /// Why the model can't execute this word; null if it can.
  const char *Problem = nullptr;
  uint64_t Word = 0;

  bool LongSync = false;
  bool ShortSync = false;
  bool JoinPoint = false;
  bool Saturate = false;
  bool Halve = false;
  /// Marks the last read of interpolated inputs.
  bool ReleasesInputs = false;
  /// Whether sources and operation have full precision.
  bool Full = true;
  uint8_t Repeat = 0;
  /// Idle cycles after the instruction.
  uint8_t Nops = 0;
  uint8_t Condition = 0;
  uint8_t Rounding = 0;
  DataType From = DataType::U32;
  DataType To = DataType::U32;

  /// swz, gat and sct have several destinations and sources.
  uint8_t NumDestinations = 0;
  uint8_t NumSources = 0;
  Operand Destination[4];
  Operand Source[4];

  /// Moves: the lane whose value all lanes read; by default each lane's own.
  Operand Lane;
  /// Moves to a0: relative addressing outside of these rows of constants reads
  /// 0.
  llvm::Optional<Rows> Bounds;
  /// Lanes are shuffled in blocks of Count lanes; 0: in the complete wave.
  ShuffleMode Shuffle = ShuffleMode::Index;

  /// Branches: the offset of the target.
  int32_t Target = 0;

  // Memory: Base + Offset, or Base + Index * Scale + Offset.
  Operand Base;
  Operand Index;
  uint8_t Scale = 1;
  int32_t Offset = 0;
  /// Copies between global and local memory: the destination.
  Operand ToBase;
  int32_t ToOffset = 0;
  /// Number of elements, in consecutive registers.
  uint16_t Count = 1;
  /// Reserves the words that it loads, or only stores to reserved words.
  bool IsExclusive = false;
  /// 0 local, 1 global, 2 generic.
  uint8_t AtomicSpace = 0;
  bool AtomicRange = false;
  /// Dot products saturate to the range of signed integers.
  bool SignedSum = true;
  /// Arithmetic on halves supports denormals.
  bool KeepsHalfDenormals = false;
  /// Releases a lock, instead of acquiring it.
  bool Unlocks = false;
  /// A release fence for global memory.
  bool Releases = false;
  /// Pipes: reserves or commits packets for writing.
  bool WritesPipe = false;

  /// Base is the index of a word in the writable buffer in TextureSlot or, with
  /// HasRecords, of a record. Then Index or Offset is the word in the record.
  bool IsBufferAccess = false, HasRecords = false;

  // Images.
  bool IsBindless = false;
  uint8_t TextureSlot = 0, SamplerSlot = 0;
  /// The first of two registers that contain the slots instead, if used.
  Operand SlotRegister;
  /// Whether these registers must be uniform.
  bool HasUniformSlots = true;
  /// The table of bindless slots. With HasSamplerBase, A1 contains the table of
  /// the sampler.
  uint8_t TextureBase = 0;
  bool HasSamplerBase = false;
  /// The number of coordinates, with the layer, the reference of a comparison
  /// and the number of a sample.
  uint8_t Coordinates = 0;
  bool IsCubeOr3D = false, IsArray = false, IsComparison = false;
  /// Components of the result to write.
  uint8_t WriteMask = 0;
  bool GathersRow = false;
  /// A sample of a buffer returns four consecutive elements, instead of one.
  bool FetchesConsecutive = false;
  /// Indexes of registers in source 1 that contain the level of detail, the
  /// offsets and the last coordinates; -1 if they don't.
  int8_t LevelAt = -1, OffsetsAt = -1, LastCoordinatesAt = -1;
  uint8_t SizeOfSource1 = 0;
  uint8_t CoordinatesInSource1 = 0;
  /// Immediates, if there are no registers for them.
  int8_t Level = 0;
  int16_t Offsets[2] = {};
};

/// Differences between the encodings of chips.
struct EncodingTraits {
  bool Addresses64 = false;
  /// Offsets of relative addressing are 0 to 1023, not -512 to 511.
  bool WideRelativeOffset = true;
  /// Mixed-precision multiply-adds exist for all combinations of widths.
  bool HasAllMixtures = false;
  /// Image accesses sign-extend 16-bit coordinates.
  bool ExtendsCoordinates = false;
  /// Three-source instructions can have immediates.
  bool ShortImmediates = false;
  bool KeepsHalfDenormals = false;
  /// Dot products saturate to the range of unsigned integers if both factors
  /// are unsigned.
  bool UnsignedDotProducts = false;
  /// The index of global accesses is in elements, not bytes.
  bool IndexesElements = false;
  /// If A1 contains one of the slots, it is the sampler's, not the texture's.
  bool HasSamplerInA1 = false;
  /// Indexes of bindless tables have five bits.
  bool HasLongBases = false;
  /// Accesses to writable buffers can add an immediate to the index.
  bool HasBufferOffsets = false;
};

Instruction decode(uint64_t Word, const EncodingTraits &Traits);

std::string toString(const Operand &O);
/// Prints \p I for messages and traces. This isn't the assembly language.
std::string toString(const Instruction &I);

} // namespace model

#endif // KCLC_MODEL_INSTRUCTION_H
