// The constant folder and the GPU have to compute the same results: the folder
// implements the GPU's arithmetic.

#include "Arith/ConstantFolding.h"
#include "Chip/TargetFeatures.h"
#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "IR/KContext.h"
#include "RunFixture.h"
#include "llvm/Analysis/ConstantFolding.h"
#include "llvm/AsmParser/Parser.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/Module.h"
#include "llvm/Support/SourceMgr.h"
#include <random>

using namespace llvm;

/// Folds the instructions of \p F for two operands of type i32. Returns the
/// result, or null if an instruction can't be folded.
static Constant *fold(const Function &F, uint32_t A, uint32_t B) {
  // Interprets the entry block in order, so F has to be straight-line code that ends in a return
  // there.
  Type *Int32 = Type::getInt32Ty(F.getContext());
  DenseMap<const Value *, Constant *> Known = {
      {F.getArg(0), ConstantInt::get(Int32, A)},
      {F.getArg(1), ConstantInt::get(Int32, B)}};
  for (const Instruction &I : F.getEntryBlock()) {
    // An operand that isn't an argument or an earlier result must be a constant, or the cast
    // fails. This also holds for the callee of a call, since a Function is a Constant.
    SmallVector<Constant *, 4> Operands;
    for (const Value *Operand : I.operands())
      if (auto *C = Known.lookup(Operand))
        Operands.push_back(C);
      else
        Operands.push_back(const_cast<Constant *>(cast<Constant>(Operand)));
    if (isa<ReturnInst>(I))
      return Operands[0];
    // The reference points into the map and is valid only until the next insertion, so nothing may
    // be added to Known before Result is assigned.
    Constant *&Result = Known[&I];
    const DataLayout &DL = F.getParent()->getDataLayout();
    // The callee is the last operand of a call; drop_back() leaves just the arguments.
    if (auto *Call = dyn_cast<CallInst>(&I))
      Result =
          KGPU::ConstantFoldCall(*Call, makeArrayRef(Operands).drop_back());
    else if (auto *Cmp = dyn_cast<CmpInst>(&I))
      Result = ConstantFoldCompareInstOperands(Cmp->getPredicate(), Operands[0],
                                               Operands[1], DL);
    else
      Result =
          ConstantFoldInstOperands(const_cast<Instruction *>(&I), Operands, DL);
    if (!Result)
      return nullptr;
  }
  return nullptr;
}

namespace {
/// Builds IR around a call such as "half @f(half %a, i32 7)": its operands are
/// the low bits of the words %a and %b, and its result is converted to the word
/// %r.
struct CallText {
  std::string Body, Declaration;
  // Points into the string given to the constructor, which has to outlive this object.
  StringRef ResultType;

  explicit CallText(StringRef Call);

private:
  // Returns the integer type of the same width, which is the type itself for integers.
  static StringRef getInteger(StringRef Type) {
    return Type == "half" ? "i16" : Type == "float" ? "i32" : Type;
  }
  /// Appends an instruction and returns the name of its value.
  std::string append(const Twine &Instruction) {
    // The length of Body serves as a unique number, because each append makes it longer. The first
    // value is %v0; after "%v0 = trunc i32 %a to i16" and its newline, 26 characters, the next is
    // %v26.
    std::string Value = "%v" + std::to_string(Body.size());
    Body += (Value + " = " + Instruction + "\n").str();
    return Value;
  }
  // A half takes a trunc to i16 and a bitcast, a float only the bitcast, an i8 or i16 only the
  // trunc. An i32 is used as it is.
  std::string convertOperand(StringRef Word, StringRef Type) {
    StringRef Int = getInteger(Type);
    std::string Bits = Word.str();
    if (Int != "i32")
      Bits = append("trunc i32 " + Bits + " to " + Int);
    return Int == Type ? Bits
                       : append("bitcast " + Int + " " + Bits + " to " + Type);
  }
};
} // namespace

CallText::CallText(StringRef Call) {
  StringRef Rest, Name, List;
  // For "half @f(half %a, i32 7)", ResultType is "half", Name is "@f" and, without the closing
  // parenthesis, List is "half %a, i32 7".
  std::tie(ResultType, Rest) = Call.split(' ');
  std::tie(Name, List) = Rest.drop_back().split('(');
  SmallVector<StringRef, 4> Arguments;
  List.split(Arguments, ", ");
  std::string Actual, Types;
  for (StringRef Argument : Arguments) {
    auto [Type, Value] = Argument.split(' ');
    // Converting an operand appends to Body, so this has to happen before the call is appended
    // below. Constants are copied unchanged. In the example Actual becomes "half %v26, i32 7" and
    // Types "half, i32".
    std::string Operand =
        Value.startswith("%") ? convertOperand(Value, Type) : Value.str();
    StringRef Separator = Types.empty() ? "" : ", ";
    Actual += (Separator + Type + " " + Operand).str();
    Types += (Separator + Type).str();
  }
  Declaration =
      ("declare " + ResultType + " " + Name + "(" + Types + ")").str();

  StringRef Int = getInteger(ResultType);
  std::string Result =
      append("call " + ResultType + " " + Name + "(" + Actual + ")");
  if (Int != ResultType)
    Result = append("bitcast " + ResultType + " " + Result + " to " + Int);
  // Adding 0 merely gives the value the name %r, as IR has no copy instruction. Narrow results are
  // zero-extended, so the upper bits of the word are known. The text has no final newline;
  // checkFolding() adds it before the return.
  Body += Int == "i32" ? "%r = add i32 " + Result + ", 0"
                       : "%r = zext " + Int.str() + " " + Result + " to i32";
}

// A NaN has all exponent bits set and a fraction that isn't zero. With the sign masked off, 0x7C00
// is the infinity of a half and 0x7C01 the first NaN. Integer types have none.
static bool isNaN(StringRef Type, uint32_t Bits) {
  return Type == "half"    ? (Bits & 0x7FFF) > 0x7C00
         : Type == "float" ? (Bits & 0x7FFFFFFF) > 0x7F800000
                           : false;
}

// The exponent is zero and the fraction isn't: true for 0x0001, false for 0x0000 and 0x0400. Bits
// above the low 16 are ignored, so whole operand words can be passed.
static bool isHalfDenormal(uint32_t Bits) {
  return !(Bits & 0x7C00) && Bits & 0x3FF;
}

/// Compares the word %r that \p Body computes with the folded one. \p Type is
/// the type of the value in %r.
static void checkFolding(StringRef Body, StringRef Declarations,
                         StringRef Type) {
  // Declared before the module, so that it is destroyed after it.
  KContext Context;
  Context.setTargetData("k720v1", /*UseHostMath=*/false);
  SMDiagnostic Problem;
  std::unique_ptr<Module> M =
      parseAssemblyString(("define i32 @f(i32 %a, i32 %b) {\n" + Body +
                           "\nret i32 %r\n}\n" + Declarations)
                              .str(),
                          Problem, Context);
  // Returns from this function on a parse error, before M is used.
  ASSERT_TRUE(M) << Problem.getMessage().str() << Body.str();
  KGPU::upgradeIntrinsicAttributes(*M);

  // The same Body is computed here and folded below. Results[I] belongs to the operands
  // Values.A[I] and Values.B[I].
  Pairs<uint32_t> Values;
  std::vector<uint32_t> Results =
      compute<uint32_t, uint32_t>(Body, Declarations, Values);
  CompileFlags Flags;
  Flags.KeepHalfDenormals = getTargetFeatureFlag(KF_FLUSH_DENORM_LOWERING);
  Context.setCompileFlags(Flags);
  unsigned Wrong = 0, Folded = 0;
  // Stops after five mismatches to keep the output of a broken operation short.
  for (size_t I = 0; I < Results.size() && Wrong < 5; ++I) {
    uint32_t A = Values.A[I], B = Values.B[I], Got = Results[I];
    // Chips that preserve half denormals may round their last bit differently.
    if (Flags.KeepHalfDenormals && Type == "half" &&
        (isHalfDenormal(A) || isHalfDenormal(B)))
      continue;
    // The result can be null or a constant that isn't a plain integer, such as undef. Neither can
    // be compared, so the pair is skipped.
    auto *Want =
        dyn_cast_or_null<ConstantInt>(fold(*M->getFunction("f"), A, B));
    if (!Want)
      continue;
    ++Folded;
    uint32_t Word = Want->getZExtValue();
    // Any two NaNs count as equal, whatever their sign and payload; everything else has to match
    // bit for bit, including the sign of zero.
    if (Word == Got || (isNaN(Type, Word) && isNaN(Type, Got)))
      continue;
    ++Wrong;
    ADD_FAILURE() << std::hex << "a = " << A << ", b = " << B << ": " << Got
                  << ", not " << Word;
  }
  // Without this, a Body that never folds would pass with nothing compared.
  EXPECT_GT(Folded, 0u);
}

static void checkFolding(StringRef Call) {
  SCOPED_TRACE(Call.str());
  CallText Text(Call);
  checkFolding(Text.Body, Text.Declaration, Text.ResultType);
}

TEST(Select, IntrinsicsLikeTheirFolding) {
  // CallText splits these strings at the single space after a type and at ", ", so the spacing
  // matters. Only %a and %b may be used as values, since both are taken to be i32 words.
  for (const char *Call : {
           "i32 @llvm.kgpu.iadd.sat.i32(i32 %a, i32 %b)",
           "i16 @llvm.kgpu.iadd.sat.i16(i16 %a, i16 %b)",
           "i32 @llvm.kgpu.uadd.sat.i32(i32 %a, i32 %b)",
           "i32 @llvm.kgpu.isub.sat.i32(i32 %a, i32 %b)",
           "i32 @llvm.kgpu.usub.sat.i32(i32 %a, i32 %b)",
           "i16 @llvm.kgpu.usub.sat.i16(i16 %a, i16 %b)",
           "i32 @llvm.kgpu.iadd.shr.i32(i32 %a, i32 %b)",
           "i32 @llvm.kgpu.uadd.shr.i32(i32 %a, i32 %b)",
           "i16 @llvm.kgpu.uadd.shr.i16(i16 %a, i16 %b)",
           "i32 @llvm.iabs.i32(i32 %a)",
           "i8 @llvm.iabs.i8(i8 %a)",
           "i32 @llvm.kgpu.umad.i32(i32 %a, i32 %b, i32 %a)",
           "i32 @llvm.kgpu.imad.i32(i32 %a, i32 %b, i32 %a)",
           "i32 @llvm.kgpu.mmadsh.i32(i32 %a, i32 %b, i32 %a)",
           "i32 @llvm.kgpu.mul16(i16 %a, i16 %b)",
           "i32 @llvm.kgpu.umul16(i16 %a, i16 %b)",
           "i32 @llvm.kgpu.umull16.i32(i32 %a, i32 %b)",
           "i32 @llvm.kgpu.cat.i16(i16 %a, i16 %b, i32 0)",
           "i32 @llvm.kgpu.clzs.i32(i32 %a)",
           "i32 @llvm.kgpu.shrm.i32.i32(i32 8, i32 %b, i32 %a)",
           "i32 @llvm.kgpu.andg.i32.i32(i32 %a, i32 %b, i32 3)",
           "float @llvm.kgpu.absneg.f32(float %a, i32 2)",
           "float @llvm.kgpu.clamp.f32(float %a)",
           "float @llvm.kgpu.sign.f32(float %a)",
           "float @llvm.kgpu.mad.f32(float %a, float %b, float %a)",
           "float @llvm.cos.f32(float %a)",
           "float @llvm.sin.f32(float %a)",
           "half @llvm.kgpu.rcp.f16(half %a)",
           "half @llvm.kgpu.rsq.f16(half %a)",
           "half @llvm.exp2.f16(half %a)",
           "half @llvm.log2.f16(half %a)",
           "half @llvm.sqrt.f16(half %a)",
           "half @llvm.kgpu.min.f16(half %a, half %b)",
           "half @llvm.kgpu.floor.f16(half %a)",
           "half @llvm.kgpu.mad.f16(half %a, half %b, half %a)",
       })
    checkFolding(Call);
}

//===----------------------------------------------------------------------===//
// Random programs
//===----------------------------------------------------------------------===//

namespace {
/// Generates random expressions over integers of all widths.
class RandomProgram {
public:
  // The truncations come first because pickValue() needs at least one value of each width. At the
  // end the newest i1, i8 and i16 values are mixed into %r by xor, together with an i32 value from
  // the middle of the list, so that a wrong result among them tends to show.
  explicit RandomProgram(uint32_t Seed) : Random(Seed) {
    Values[3] = {"%a", "%b"};
    for (unsigned Width : {0, 1, 2})
      append(Width, "trunc i32 %a to " + Types[Width]);
    for (unsigned N = 0; N != 25; ++N)
      addInstruction();
    std::string Sum = "%a";
    for (unsigned Width : {0, 1, 2}) {
      std::string Wide = append(3, "zext " + Types[Width] + " " +
                                       Values[Width].back() + " to i32");
      Sum = append(3, "xor i32 " + Sum + ", " + Wide);
    }
    Body += "%r = add i32 " + Sum + ", " + Values[3][Values[3].size() / 2];
  }

  std::string Body;

private:
  // A width is an index into Types and Values: 0 is i1, 3 is i32.
  const std::string Types[4] = {"i1", "i8", "i16", "i32"};
  std::vector<std::string> Values[4];
  // The only source of randomness, so a seed reproduces its program in the same build.
  std::minstd_rand Random;

  // Returns a number from 0 to Count - 1; Count must not be zero.
  unsigned pick(unsigned Count) { return Random() / 7 % Count; }
  // Width is the width of the result, not of the operands: a comparison of two i32 values is filed
  // under 0.
  std::string append(unsigned Width, const std::string &Instruction) {
    std::string Value = "%v" + std::to_string(Body.size());
    Body += Value + " = " + Instruction + "\n";
    Values[Width].push_back(Value);
    return Value;
  }
  std::string pickValue(unsigned Width) {
    if (Width && pick(4) == 0) {
      // The exponent stays below the number of bits minus one. For i8 it is 0 to 6, so constants
      // range from -64 to 64 and fit as signed numbers; for i32 the shift stays within int.
      int Constant = 1 << pick(8 * (1 << (Width - 1)) - 1);
      return std::to_string(pick(2) ? Constant : -Constant);
    }
    return Values[Width][pick(Values[Width].size())];
  }

  void addInstruction();
};
} // namespace

// Adds one random instruction, three for a division, or none if the choice doesn't suit the width.
void RandomProgram::addInstruction() {
  unsigned Width = pick(4), Bits = Width ? 4 << Width : 1;
  const std::string &Type = Types[Width];
  // A includes its type and B doesn't, so that "op A, B" is valid IR. A select has to add the type
  // of B itself.
  std::string A = Type + " " + pickValue(Width), B = pickValue(Width);
  static const char *const Binary[] = {"and", "or", "xor", "add", "sub", "mul"};
  static const char *const Shifts[] = {"shl", "lshr", "ashr"};
  static const char *const Divisions[] = {"udiv", "urem", "sdiv", "srem"};
  static const char *const Compares[] = {"eq",  "ne",  "ult", "ule", "ugt",
                                         "uge", "slt", "sle", "sgt", "sge"};
  switch (pick(8)) {
  case 0:
  case 1:
    // For i1 only the first three operations are used. Without nsw or nuw flags, overflow wraps
    // and stays defined.
    append(Width, Binary[pick(Width ? 6 : 3)] + (" " + A) + ", " + B);
    return;
  case 2:
    // The constant amount is below Bits, as a larger one would give poison.
    if (Width)
      append(Width,
             Shifts[pick(3)] + (" " + A) + ", " + std::to_string(pick(Bits)));
    return;
  case 3:
    if (Width) {
      // Odd and positive: never zero, and the quotient never overflows.
      B = append(Width, "lshr " + Type + " " + B + ", 1");
      // For i8, 0 becomes 1 and -2, or 0xFE, becomes 127.
      B = append(Width, "or " + Type + " " + B + ", 1");
      append(Width, Divisions[pick(4)] + (" " + A) + ", " + B);
    }
    return;
  case 4:
    if (Width)
      append(0, std::string("icmp ") + Compares[pick(10)] + " " + A + ", " + B);
    return;
  case 5:
    append(Width,
           "select i1 " + pickValue(0) + ", " + A + ", " + Type + " " + B);
    return;
  default:
    // IR casts have to change the width, so an equal one adds nothing.
    unsigned To = pick(4);
    if (To != Width)
      append(To, (To < Width ? "trunc "
                  : pick(2)  ? "zext "
                             : "sext ") +
                     A + " to " + Types[To]);
  }
}

TEST(Select, RandomPrograms) {
  // Ends at the first program that fails, whose text the trace prints.
  for (uint32_t Seed = 1; Seed <= 40 && !HasFailure(); ++Seed) {
    RandomProgram Program(Seed);
    SCOPED_TRACE("program " + std::to_string(Seed) + ":\n" + Program.Body);
    checkFolding(Program.Body, "", "i32");
  }
}
