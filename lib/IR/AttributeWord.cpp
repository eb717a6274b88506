//===- AttributeWord.cpp - OpenCL attributes of functions and arguments ---===//

#include "IR/AttributeWord.h"
#include "IR/KContext.h"
#include "Support/Recovery.h"
#include "llvm/ADT/DenseMap.h"
#include "llvm/ADT/StringExtras.h"
#include "llvm/IR/Function.h"

using namespace llvm;
using namespace llvm::KGPU;

// Key of the string attribute on functions and parameters alike; every read and write below goes
// through it.
static constexpr const char *AttributeName = "kgpu.attr";

// In the order of the text. The value of a field with several bits follows its
// word.
static constexpr struct {
  const char *Word;
  // One bit makes a plain flag. Several bits make a numeric field, which must be contiguous,
  // because getField() and setField() shift by the trailing zeros of the mask.
  uint64_t Mask;
} Fields[] = {{"kernel", AttrKernel},
              {"write_only", AttrWriteOnly},
              {"read_write", AttrReadWrite},
              {"subgroup_uniform", AttrSubgroupUniform},
              {"has_kek_enqueue", AttrHasKEKEnqueue},
              {"rs_user", AttrEnqueuedBlock},
              {"kernel_arg_type_const", AttrConst},
              {"kernel_arg_type_volatile", AttrVolatile},
              {"_pipe_", AttrPipe},
              {"Acc16Bit", AttributeWord::Acc16Field},
              {"_enqueued_block_invoker_", AttrBlockInvoker},
              {"fast", AttrFastMath},
              {"uniformwgsize", AttrUniformGroups},
              {"_scale_", AttrScale},
              {"_weight_image_", AttrWeightImage},
              {"_bvh_image_", AttrBVHImage},
              {"_1k_wg_size_limit_", AttrLimits1KGroup},
              {"_queue_", AttrQueue},
              {"_tensor_", AttrTensor},
              {"_accl_tensor_", AttrAcclTensor},
              {"SchedulerHint", AttributeWord::HintField},
              {"_state_function_", AttrStateFunction}};

// A field that is zero leaves no trace, so an absent word and the value 0 are the same thing. The
// kernel flag with a scheduler hint of 1 gives "kernel SchedulerHint 1"; an empty word gives an
// empty string.
std::string AttributeWord::getAsString() const {
  SmallVector<std::string, 4> Words;
  for (const auto &Field : Fields) {
    if (!(Bits & Field.Mask))
      continue;
    Words.push_back(Field.Word);
    if (!isPowerOf2_64(Field.Mask))
      Words.push_back(utostr(getField(Field.Mask)));
  }
  return join(Words, " ");
}

AttributeWord AttributeWord::fromString(StringRef Text) {
  AttributeWord Result;
  SmallVector<StringRef, 4> Words;
  Text.split(Words, ' ', /*MaxSplit=*/-1, /*KeepEmpty=*/false);
  for (auto Word = Words.begin(); Word != Words.end(); ++Word) {
    // The search ends at std::end(Fields) for an unknown word. A number after such a word is
    // itself unknown and gets skipped in the next round.
    auto *Field = find_if(Fields, [&](auto &F) { return *Word == F.Word; });
    if (Field == std::end(Fields))
      continue;
    unsigned Value = 1;
    // The bounds test must come first, since the increment then steps onto the value.
    // getAsInteger() returns true on failure, in which case the field keeps its old contents and
    // the text in place of the number is consumed too.
    if (!isPowerOf2_64(Field->Mask) &&
        (Word + 1 == Words.end() || (++Word)->getAsInteger(10, Value)))
      continue;
    // setField() cuts the value to the width of the mask: 17 in the four bits of the hint becomes
    // 1. If a word is repeated, the last one wins.
    Result.setField(Field->Mask, Value);
  }
  return Result;
}

// A new function attribute has to be listed here. Otherwise it counts as a parameter attribute,
// and setAttributeWord() rejects it on functions.
AttributeWord AttributeWord::getFunctionPart() const {
  AttributeWord Part;
  Part.Bits =
      Bits & (AttrKernel | AttrHasKEKEnqueue | AttrEnqueuedBlock |
              AttrBlockInvoker | AttrLimits1KGroup | AttrFastMath |
              AttrUniformGroups | AttrStateFunction | Acc16Field | HintField);
  return Part;
}

AttributeWord AttributeWord::getParameterPart() const {
  AttributeWord Part;
  // As the complement, this puts each bit into exactly one of the two parts.
  Part.Bits = Bits & ~getFunctionPart().Bits;
  return Part;
}

// Attribute sets are uniqued in their context and immutable, so that cached
// words are never stale.
static AttributeWord decode(LLVMContext &Context, AttributeSet Set) {
  if (!Set.hasAttributes())
    return {};
  auto &Words =
      KContext::of(Context).getManaged<DenseMap<AttributeSet, AttributeWord>>(
          ManagedPointerIds::AttributeWordsId);
  // Only the first query for a set parses text. A set without our attribute yields an empty
  // string, hence an empty word, which is cached as well.
  auto Entry = Words.try_emplace(Set);
  if (Entry.second)
    Entry.first->second = AttributeWord::fromString(
        Set.getAttribute(AttributeName).getValueAsString());
  return Entry.first->second;
}

AttributeWord KGPU::getAttributeWord(const Function &F) {
  return decode(F.getContext(), F.getAttributes().getFnAttrs());
}

AttributeWord KGPU::getAttributeWord(const Argument &A) {
  return decode(A.getContext(),
                A.getParent()->getAttributes().getParamAttrs(A.getArgNo()));
}

void KGPU::setAttributeWord(Function &F, AttributeWord Word) {
  KCLC_ASSERT(!Word.getParameterPart() &&
              "invalid use of attribute on a function");
  // Removed first, so that an empty word leaves no attribute behind rather than one with an empty
  // string.
  F.removeFnAttr(AttributeName);
  if (Word)
    F.addFnAttr(AttributeName, Word.getAsString());
}

void KGPU::setAttributeWord(Argument &A, AttributeWord Word) {
  KCLC_ASSERT(!Word.getFunctionPart() &&
              "invalid use of function-only attribute");
  Function &F = *A.getParent();
  F.removeParamAttrs(A.getArgNo(), AttributeMask().addAttribute(AttributeName));
  if (Word)
    A.addAttr(
        Attribute::get(A.getContext(), AttributeName, Word.getAsString()));
}
