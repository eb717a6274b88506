//===- FoldedCallsTest.cpp - Constant folding equals the GPU --------------===//
//
// Constant-folds intrinsics for arithmetic and conversions, with edge cases and
// random numbers, and compares the results with those of a shader that loads
// the same operands from memory. KCLC_TEST_CHIP selects the chip.
//
//===----------------------------------------------------------------------===//

#include "Arith/ConstantFolding.h"
#include "Arith/FoldFamilies.h"
#include "Chip/TargetFeatures.h"
#include "IR/Intrinsics/IntrinsicCatalogue.h"
#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "IR/KContext.h"
#include "Shader.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/Module.h"
#include "llvm/IRReader/IRReader.h"
#include "llvm/Support/SourceMgr.h"
#include <gtest/gtest.h>
#include <random>

using namespace llvm;

// Testing pairs of edge cases takes the square of the longest table: 24 single-precision values
// need 576 items. A table of more than 32 entries would no longer fit.
static constexpr unsigned NumItems = 1024;

static uint32_t getChip() {
  const char *Chip = std::getenv("KCLC_TEST_CHIP");
  return Chip ? std::strtoul(Chip, nullptr, 16) : 0x44021400;
}

//===----------------------------------------------------------------------===//
// Calls to test
//===----------------------------------------------------------------------===//

namespace {
/// An intrinsic with its overloaded types. Operands from FirstMode on have the
/// constant values Modes.
struct Callee {
  unsigned Id;
  SmallVector<Type *, 2> Types;
  SmallVector<unsigned, 2> Modes;
  // The largest number means that there are no mode operands: its minimum with the parameter count
  // is the latter.
  unsigned FirstMode = ~0u;
};
} // namespace

static Type *getType(LLVMContext &C, StringRef Name) {
  // The first letter chooses between float and integer, the ending the width: f16 is half, s32 and
  // u32 are both i32, since LLVM integers have no sign.
  const bool IsWide = Name.endswith("32");
  if (Name.startswith("f"))
    return IsWide ? Type::getFloatTy(C) : Type::getHalfTy(C);
  return Type::getIntNTy(C, IsWide ? 32 : 16);
}

/// Adds a conversion such as llvm.kstr.f322s16, whose name contains the types
/// of operand and result. Its modes are a saturation flag and a rounding mode.
static void addConversion(LLVMContext &C, unsigned Id,
                          std::vector<Callee> &All) {
  // The prefix llvm.kstr. has 10 characters. Of the remaining f322s16, the first three name the
  // operand and those from the fifth on the result, which comes first in Types.
  const StringRef Name = StringRef(KGPU::getBaseName(Id)).substr(10);
  for (unsigned Rounding = 0; Rounding != 4; ++Rounding)
    for (unsigned Saturates : {0, 1})
      All.push_back(
          {Id,
           {getType(C, Name.substr(4)), getType(C, Name.substr(0, 3))},
           {Saturates, Rounding},
           1});
}

/// Whether the instruction only exists for full registers.
static bool isAlwaysWide(unsigned Id) {
  return Id == Intrinsic::kgpu_bfi || Id == Intrinsic::kgpu_umull16 ||
         Id == Intrinsic::kgpu_umadsh || Id == Intrinsic::kgpu_mmadsh;
}

/// Returns the number of valid values for the last operand if it selects a
/// mode, else 0.
static unsigned countModes(unsigned Id) {
  switch (Id) {
  case Intrinsic::kgpu_absneg:
  case Intrinsic::kgpu_iabsneg:
    return 3;
  case Intrinsic::kgpu_f2hpd:
  case Intrinsic::kgpu_cat:
    return 4;
  default:
    return 0;
  }
}

static void addCalls(LLVMContext &C, unsigned Id, std::vector<Callee> &All) {
  if (KGPU::isConversionIntrinsic(Id))
    return addConversion(C, Id, All);
  // Stock intrinsics are taken to have one overloaded type. For others, the record tells how many
  // slots need a type.
  unsigned NumSlots = 1;
  if (Id > Intrinsic::last_stock_intrinsic)
    NumSlots = count_if(KGPU::getIntrinsicRecord(Id).types(),
                        [](const KGPU::TypeEntry &E) { return E.isSlot(); });
  const bool IsFloat = KGPU::isFloatIntrinsic(Id);
  const unsigned NumModes = countModes(Id);
  for (StringRef T : {IsFloat ? "f32" : "s32", IsFloat ? "f16" : "s16"})
    for (unsigned Mode = 0; Mode != std::max(NumModes, 1u); ++Mode) {
      // Modes that select the upper half need full registers.
      if (T == "s16" &&
          (isAlwaysWide(Id) || (Id == Intrinsic::kgpu_cat && Mode)))
        continue;
      Callee Call = {Id, SmallVector<Type *, 2>(NumSlots, getType(C, T)), {}};
      if (NumModes) {
        Call.Modes = {Mode};
        // cat has two value operands in front of its mode, the others have one.
        Call.FirstMode = Id == Intrinsic::kgpu_cat ? 2 : 1;
      }
      All.push_back(Call);
      // Without a slot the declaration does not depend on T, so the 16-bit round would repeat this
      // call.
      if (!NumSlots)
        return;
    }
}

static std::vector<Callee> getCallees(LLVMContext &C) {
  std::vector<Callee> All;
  for (unsigned Id = 1; Id != Intrinsic::num_all_intrinsics; ++Id)
    if (KGPU::isIntegerIntrinsic(Id) || KGPU::isFloatIntrinsic(Id) ||
        KGPU::isConversionIntrinsic(Id))
      addCalls(C, Id, All);
  return All;
}

//===----------------------------------------------------------------------===//
// Numbers
//===----------------------------------------------------------------------===//

static ArrayRef<uint64_t> getEdges(const Type &T) {
  static constexpr uint64_t Singles[] = {
      0x00000000, 0x80000000, 0x00000001, 0x807FFFFF, 0x00800000, 0x3F000000,
      0x3F800000, 0xBF800000, 0x40200000, 0xC0200000, 0x3EFFFFFF, 0x7F800000,
      0xFF800000, 0x7FC00000, 0x477FE000, 0x477FF000, 0x387FC000, 0x33000001,
      0x33800000, 0x4F000000, 0xCF000000, 0x4F800000, 0x47800000, 0x7F7FFFFF};
  static constexpr uint64_t Halves[] = {0x0000, 0x8000, 0x0001, 0x83FF, 0x0400,
                                        0x3800, 0x3C00, 0xBC00, 0x4100, 0xC100,
                                        0x7C00, 0xFC00, 0x7E00, 0x7BFF};
  // getConstant cuts these to the operand's width, so 0x00800000 turns into 0 for i16, and ~0ull
  // is -1 for both widths.
  static constexpr uint64_t Integers[] = {
      0,  1,    ~0ull,  2,      3,          15,         16,         17, 31,
      32, 0xFF, 0x7FFF, 0x8000, 0x00800000, 0x7FFFFFFF, 0x80000000, 63, 64};
  return T.isFloatTy()  ? makeArrayRef(Singles)
         : T.isHalfTy() ? makeArrayRef(Halves)
                        : makeArrayRef(Integers);
}

/// Returns numbers of random magnitude, since small ones matter as shift
/// amounts.
static uint64_t getRandom(const Type &T, std::mt19937_64 &Random) {
  const ArrayRef<uint64_t> Edges = getEdges(T);
  if (Random() % 4 == 0)
    return Edges[Random() % Edges.size()];
  // Raw bits serve for halves, integers and a quarter of the remaining floats. The shift by 0 to
  // 63 makes small integers frequent: after a shift by 60, at most 15 is left.
  if (!T.isFloatTy() || Random() % 4 == 0)
    return Random() >> (T.isIntegerTy() ? Random() % 64 : 0);
  // An integer divided by a power of two, such as 3 / 4 = 0.75, keeps the magnitude at 2^31 or
  // below.
  return FloatToBits(int32_t(Random()) / float(1u << Random() % 32));
}

// Keeps the low bits of the number, as the shader does when it loads a narrow value from the start
// of its 8-byte cell. Both sides thus see the same operand.
static Constant *getConstant(Type *T, uint64_t Bits) {
  const unsigned Width = T->getPrimitiveSizeInBits();
  const APInt Value = APInt(64, Bits).trunc(Width);
  if (T->isIntegerTy())
    return ConstantInt::get(T, Value);
  return ConstantFP::get(T->getContext(), APFloat(T->getFltSemantics(), Value));
}

/// Returns the same bits for all NaNs, since their payloads differ.
static uint64_t getBits(const Constant &C) {
  if (const auto *I = dyn_cast<ConstantInt>(&C))
    return I->getZExtValue();
  // Floats are compared by their bits, so 0.0 and -0.0 count as different. The mark ~0ull can't
  // collide with a 16-bit or 32-bit result.
  const APFloat &Value = cast<ConstantFP>(C).getValueAPF();
  return Value.isNaN() ? ~0ull : Value.bitcastToAPInt().getZExtValue();
}

//===----------------------------------------------------------------------===//
// Comparison
//===----------------------------------------------------------------------===//

namespace {
// Compares folding and execution for one callee. The constructor makes a module with a main that
// loads operands, calls the intrinsic and stores the result; run compiles it and holds the stored
// results against fold. Both sides use Numbers, and run leaves the module unchanged, so it can be
// repeated at other levels.
class Comparison {
public:
  Comparison(KContext &C, const Callee &Call);
  std::string getName() const {
    return Made->getCalledFunction()->getName().str();
  }
  void run(uint32_t OptLevel);

private:
  CallInst *addMain();
  Value *load(IRBuilder<> &B, Type *T, unsigned Operand);
  Constant *fold(unsigned Item) const;
  std::string getOperands(unsigned Item) const;

  KContext &C;
  const Callee &Call;
  std::unique_ptr<Module> M;
  CallInst *Made;
  unsigned NumOperands; ///< Operands that are loaded from memory.
  // Operand N of an item is at Item * NumOperands + N. The buffer src gets these bytes as they
  // are, so load has to compute the same layout.
  std::vector<uint64_t> Numbers;
};
} // namespace

Comparison::Comparison(KContext &C, const Callee &Call) : C(C), Call(Call) {
  SMDiagnostic Error;
  M = parseIRFile(HEAD, Error, C);
  // Sets NumOperands too, which the loops below need.
  Made = addMain();
  // Seeding with Id makes the numbers the same in each run of the test.
  std::mt19937_64 Random(Call.Id);
  for (unsigned Item = 0; Item != NumItems; ++Item)
    for (unsigned N = 0; N != NumOperands; ++N) {
      const Type &T = *Made->getArgOperand(N)->getType();
      const ArrayRef<uint64_t> Edges = getEdges(T);
      // The first work-items test all pairs of edge cases.
      unsigned Edge = Item;
      // Treats Item as a number whose digits, in base Edges.size(), choose the edges. With 24
      // edges, item 30 takes edge 6 for the first operand and edge 1 for the second; a third one
      // stays at edge 0, since the pairs end at item 575.
      for (unsigned I = 0; I != N; ++I)
        Edge /= Edges.size();
      Numbers.push_back(Item < Edges.size() * Edges.size()
                            ? Edges[Edge % Edges.size()]
                            : getRandom(T, Random));
    }
}

Value *Comparison::load(IRBuilder<> &B, Type *T, unsigned Operand) {
  Value *Item = B.CreateCall(M->getFunction("item"));
  Value *Source =
      B.CreateCall(M->getFunction("llvm.kgpu.global.iget.reg.i32.p0i32"),
                   {M->getGlobalVariable("src"), B.getInt32(0), B.getInt32(1)});
  // With two operands, operand 1 of item 3 is at 3 * 16 + 8 = 56, the start of Numbers[7].
  Value *Cell = B.CreateAdd(B.CreateMul(Item, B.getInt32(8 * NumOperands)),
                            B.getInt32(8 * Operand));
  Type *Bits = B.getIntNTy(T->getPrimitiveSizeInBits());
  return B.CreateBitCast(
      B.CreateLoad(Bits, B.CreateIntToPtr(B.CreateAdd(Source, Cell),
                                          Bits->getPointerTo(1))),
      T);
}

CallInst *Comparison::addMain() {
  Function *F = KGPU::getDeclaration(M.get(), Call.Id, Call.Types);
  const FunctionType &Type = *F->getFunctionType();
  Function *Main =
      Function::Create(FunctionType::get(llvm::Type::getVoidTy(C), false),
                       GlobalValue::ExternalLinkage, "main", *M);
  IRBuilder<> B(BasicBlock::Create(C, "", Main));
  // Parameters from this index on are modes and become constants in the call.
  NumOperands = std::min(Type.getNumParams(), Call.FirstMode);
  SmallVector<Value *, 4> Operands;
  for (unsigned N = 0; N != Type.getNumParams(); ++N)
    Operands.push_back(N < NumOperands
                           ? load(B, Type.getParamType(N), N)
                           : ConstantInt::get(Type.getParamType(N),
                                              Call.Modes[N - NumOperands]));
  CallInst *Result = B.CreateCall(F, Operands);
  // The result goes to memory as a 64-bit number with zeros above its own bits, so cells are 8
  // bytes apart whatever the type.
  Value *Bits = B.CreateBitCast(
      Result, B.getIntNTy(Result->getType()->getPrimitiveSizeInBits()));
  Value *Target =
      B.CreateCall(M->getFunction("llvm.kgpu.global.iget.reg.i32.p0i32"),
                   {M->getGlobalVariable("dst"), B.getInt32(0), B.getInt32(1)});
  Value *Cell = B.CreateShl(B.CreateCall(M->getFunction("item")), 3);
  B.CreateStore(B.CreateZExt(Bits, B.getInt64Ty()),
                B.CreateIntToPtr(B.CreateAdd(Target, Cell),
                                 B.getInt64Ty()->getPointerTo(1)));
  B.CreateRetVoid();
  return Result;
}

Constant *Comparison::fold(unsigned Item) const {
  SmallVector<Constant *, 4> Operands;
  for (unsigned N = 0; N != Made->arg_size(); ++N)
    Operands.push_back(N < NumOperands
                           ? getConstant(Made->getArgOperand(N)->getType(),
                                         Numbers[Item * NumOperands + N])
                           : cast<Constant>(Made->getArgOperand(N)));
  return KGPU::ConstantFoldCall(*Made, Operands);
}

std::string Comparison::getOperands(unsigned Item) const {
  std::string Text;
  raw_string_ostream Stream(Text);
  for (unsigned N = 0; N != NumOperands; ++N)
    Stream << format_hex(Numbers[Item * NumOperands + N], 10) << ' ';
  for (unsigned Mode : Call.Modes)
    Stream << "mode " << Mode << ' ';
  return Stream.str();
}

void Comparison::run(uint32_t OptLevel) {
  std::string Text, Object;
  // The temporary stream ends with the statement, so Text is complete when compile reads it.
  raw_string_ostream(Text) << *M;
  ASSERT_EQ(model::Shader::compile(Text, getChip(), Object, OptLevel), "");
  model::Shader Shader(Object);
  model::GlobalMemory Memory(false);
  const auto *Bytes = reinterpret_cast<const uint8_t *>(Numbers.data());
  const uint64_t Target =
      Memory.allocate("dst", std::vector<uint8_t>(8 * NumItems));
  Shader.setUniform(
      "src", Memory.allocate("src", {Bytes, Bytes + 8 * Numbers.size()}));
  Shader.setUniform("dst", Target);
  ASSERT_EQ(Shader.dispatch(NumItems, Memory), "");
  for (unsigned Item = 0; Item != NumItems; ++Item) {
    const Constant *Folded = fold(Item);
    // Null means that the call is not folded for these operands, which leaves nothing to compare.
    if (!Folded)
      continue;
    uint64_t Bits;
    std::memcpy(&Bits, &Memory.contents(Target)[8 * Item], 8);
    // The stored bits go through getConstant and getBits so that they are cut to the result type
    // and NaNs become equal on both sides. A mismatch ends this run, but the caller continues with
    // the next level.
    ASSERT_EQ(getBits(*Folded), getBits(*getConstant(Made->getType(), Bits)))
        << getOperands(Item);
  }
}

TEST(FoldedCalls, GivesWhatTheGPUComputes) {
  ASSERT_TRUE(initializeTargetFeaturesOnce(getChip()));
  KContext C;
  C.setTargetData("k720v1", /*UseHostMath=*/false);
  CompileFlags Flags;
  // Folding has to treat half denormals like the chip under test, so the flag comes from its
  // features.
  Flags.KeepHalfDenormals = getTargetFeatureFlag(KF_FLUSH_DENORM_LOWERING);
  C.setCompileFlags(Flags);
  // The vector lives until the loop ends, which Comparison needs because it keeps a reference to
  // Call.
  for (const Callee &Call : getCallees(C)) {
    Comparison Both(C, Call);
    for (uint32_t OptLevel : {0, 2}) {
      SCOPED_TRACE(Both.getName() + " at level " + std::to_string(OptLevel));
      Both.run(OptLevel);
    }
  }
}
