//===- AttributeWord.h - OpenCL attributes of functions and arguments -----===//
//
// The front end records the properties of kernels and their arguments as words
// of one string attribute, which bitcode preserves:
//
//   attributes #0 = { "kgpu.attr"="kernel SchedulerHint 1" }
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_IR_ATTRIBUTEWORD_H
#define KCLC_IR_ATTRIBUTEWORD_H

#include "llvm/Support/MathExtras.h"
#include <cstdint>
#include <string>

namespace llvm {
class Argument;
class Function;
class StringRef;

namespace KGPU {

/// Attributes without a value, each for either functions or arguments.
enum AttributeFlag : uint64_t {
  // On functions.
  AttrKernel = 1ull << 33,
  AttrHasKEKEnqueue = 1ull << 37, ///< Enqueues kernels on the device.
  AttrEnqueuedBlock = 1ull << 38, ///< Body of a block that is enqueued.
  AttrBlockInvoker = 1ull << 46,  ///< Generated to run an enqueued block.
  AttrLimits1KGroup = 1ull << 47, ///< Work-groups have at most 1024 items.
  AttrFastMath = 1ull << 48,      ///< Fast relaxed math is in force.
  AttrUniformGroups = 1ull << 49, ///< All work-groups have the same size.
  AttrStateFunction = 1ull << 63, ///< Started by the runtime like a kernel.

  // On parameters.
  AttrWriteOnly = 1ull << 34,
  AttrSubgroupUniform = 1ull << 36,
  AttrConst = 1ull << 39,    ///< Points to const data, or is __constant.
  AttrVolatile = 1ull << 41, ///< Points to volatile data.
  AttrPipe = 1ull << 42,
  AttrReadWrite = 1ull << 45,
  AttrScale = 1ull << 51,
  AttrWeightImage = 1ull << 52,
  AttrBVHImage = 1ull << 53,
  AttrQueue = 1ull << 55,
  AttrTensor = 1ull << 56,
  AttrAcclTensor = 1ull << 57
};

class AttributeWord {
public:
  /// 16-bit acceleration of a kernel.
  enum Acc16Mode : unsigned { Acc16Open = 0, Acc16On = 1, Acc16Off = 3 };

  AttributeWord() = default;
  AttributeWord(AttributeFlag Flag) : Bits(Flag) {}

  bool has(AttributeFlag Flag) const { return Bits & Flag; }
  AttributeWord &add(AttributeFlag Flag) {
    Bits |= Flag;
    return *this;
  }
  AttributeWord &remove(AttributeFlag Flag) {
    Bits &= ~uint64_t(Flag);
    return *this;
  }

  Acc16Mode getAcc16Mode() const { return Acc16Mode(getField(Acc16Field)); }
  AttributeWord &setAcc16Mode(Acc16Mode Mode) {
    return setField(Acc16Field, Mode);
  }
  unsigned getSchedulerHint() const { return getField(HintField); }
  AttributeWord &setSchedulerHint(unsigned Hint) {
    return setField(HintField, Hint);
  }

  bool operator==(AttributeWord Other) const { return Bits == Other.Bits; }
  explicit operator bool() const { return Bits; }
  /// The attributes that are only valid on functions, and the other ones.
  AttributeWord getFunctionPart() const;
  AttributeWord getParameterPart() const;

  /// Returns the words in a fixed order, separated by spaces.
  std::string getAsString() const;
  /// Parses the result of getAsString(). Ignores unknown words.
  static AttributeWord fromString(StringRef Text);

  static constexpr uint64_t Acc16Field = 3ull << 43, HintField = 15ull << 58;

private:
  unsigned getField(uint64_t Mask) const {
    return (Bits & Mask) >> countTrailingZeros(Mask);
  }
  AttributeWord &setField(uint64_t Mask, uint64_t Value) {
    Bits = (Bits & ~Mask) | (Value << countTrailingZeros(Mask) & Mask);
    return *this;
  }

  uint64_t Bits = 0;
};

AttributeWord getAttributeWord(const Function &F);
AttributeWord getAttributeWord(const Argument &A);
void setAttributeWord(Function &F, AttributeWord Word);
void setAttributeWord(Argument &A, AttributeWord Word);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_IR_ATTRIBUTEWORD_H
