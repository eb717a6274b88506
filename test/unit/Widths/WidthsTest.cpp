//===- WidthsTest.cpp - Legalisation of integers of any width -------------===//
//
// The GPU only has integers of 8, 16 and 32 bits, so that others are legalised.
// For several widths, a compute shader executes integer operations of IR on
// random numbers, and stores the results as 128 bits. The expected results are
// those of LLVM's constant folder.
//
//===----------------------------------------------------------------------===//

#include "Chip/TargetFeatures.h"
#include "Shader.h"
#include "llvm/ADT/StringExtras.h"
#include "llvm/Analysis/ConstantFolding.h"
#include "llvm/AsmParser/Parser.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/LLVMContext.h"
#include "llvm/IR/Module.h"
#include "llvm/IR/ValueSymbolTable.h"
#include "llvm/Support/SourceMgr.h"
#include <gtest/gtest.h>
#include <random>
#include <regex>

using namespace llvm;

// NumItems equals the work group size in Text, where the local id selects the pair of operands and
// the row of results.
static constexpr unsigned NumItems = 64, Bytes = 16; ///< Size of a number.

/// Operations on the type "iW" with operands %x and %y. %n is less than the
/// width, and %d isn't 0.
static const char *const Operations[] = {
    "add iW %x, %y",
    "sub iW %x, %y",
    "mul iW %x, %y",
    "udiv iW %x, %d",
    "urem iW %x, %d",
    "sdiv iW %m, %d",
    "srem iW %m, %d",
    "and iW %x, %y",
    "xor iW %x, -1",
    "shl iW %x, %n",
    "lshr iW %x, %n",
    "ashr iW %x, %n",
    "select i1 %less, iW %x, iW %y",
    "call iW @llvm.ctlz.iW(iW %x, i1 false)",
    "call iW @llvm.ctlz.iW(iW 0, i1 false)",
    "call iW @llvm.cttz.iW(iW %shifted, i1 false)",
    "call iW @llvm.ctpop.iW(iW %x)",
    "call iW @llvm.bitreverse.iW(iW %x)",
    "call iW @llvm.abs.iW(iW %x, i1 false)",
    "call iW @llvm.smax.iW(iW %x, iW %y)",
    "call iW @llvm.smin.iW(iW %x, iW %y)",
    "call iW @llvm.umax.iW(iW %x, iW %y)",
    "call iW @llvm.umin.iW(iW %x, iW %y)",
    "call iW @llvm.uadd.sat.iW(iW %x, iW %y)",
    "call iW @llvm.ssub.sat.iW(iW %x, iW %y)",
    "call iW @llvm.fshl.iW(iW %x, iW %y, iW %n)",
    "call iW @llvm.fshr.iW(iW %x, iW %x, iW %y)",
    "extractvalue {iW, i1} %sum, 0",
    "extractelement <2 x iW> %pair, i32 1",
    "extractelement <2 x iW> %kept, i32 %place",
    "trunc iTWICE %high to iW",
    "call iW @difference(iW %x, iW %y)",
    "freeze iW %x",
};

/// Operations with a result of type i1.
static const char *const Predicates[] = {
    "icmp eq iW %x, %y",
    "icmp ult iW %x, %y",
    "icmp sge iW %x, %y",
    "icmp sgt iW %m, %y",
    "extractvalue {iW, i1} %sum, 1",
    "extractvalue {iW, i1} %signed, 1",
    "extractvalue {iW, i1} %product, 1",
};

// The start of the module, up to the values that the operations share; iW, WIDTH, TWICE, LAST and
// COUNT are placeholders. The operands are kept where the operations are defined: %n is below the
// width, %d is odd and so not 0, and %m is 0 in place of the least signed number, whose division
// by -1 would overflow. %high moves the top bit of %x below the bits of %y: for i8, x = 0x80 and y
// = 0x01 join to 0x0180, and the shift by 7 gives 3. %slot sends the pair through memory.
static const char Text[] = R"(
target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32"
target triple = "kgpu"
@__kstr_gShaderLang = constant <4 x i32> <i32 7, i32 15, i32 0, i32 0>
@src = external constant i32
@dst = external constant i32
declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32)
declare i32 @llvm.opencl.get.local.id(i32)
declare i32 @llvm.kgpu.global.iget.reg.i32.p0i32(i32*, i32, i32)
declare iW @llvm.ctlz.iW(iW, i1)
declare iW @llvm.cttz.iW(iW, i1)
declare iW @llvm.abs.iW(iW, i1)
declare iW @llvm.ctpop.iW(iW)
declare iW @llvm.bswap.iW(iW)
declare iW @llvm.bitreverse.iW(iW)
declare iW @llvm.smax.iW(iW, iW)
declare iW @llvm.smin.iW(iW, iW)
declare iW @llvm.umax.iW(iW, iW)
declare iW @llvm.umin.iW(iW, iW)
declare iW @llvm.uadd.sat.iW(iW, iW)
declare iW @llvm.ssub.sat.iW(iW, iW)
declare iW @llvm.fshl.iW(iW, iW, iW)
declare iW @llvm.fshr.iW(iW, iW, iW)
declare {iW, i1} @llvm.uadd.with.overflow.iW(iW, iW)
declare {iW, i1} @llvm.ssub.with.overflow.iW(iW, iW)
declare {iW, i1} @llvm.umul.with.overflow.iW(iW, iW)
!kgpu.symbols.const = !{!0, !1}
!0 = !{i32* @src, i32 1, i32 1, i64 4503599627370496, i32 4}
!1 = !{i32* @dst, i32 1, i32 1, i64 4503599627370497, i32 4}

define internal iW @difference(iW %a, iW %b) noinline {
  %r = sub iW %a, %b
  ret iW %r
}

define void @main() {
  call void @llvm.opencl.reqd.work.group.size(i32 64, i32 1, i32 1)
  %i = call i32 @llvm.opencl.get.local.id(i32 0)
  %s = call i32 @llvm.kgpu.global.iget.reg.i32.p0i32(i32* @src, i32 0, i32 1)
  %t = call i32 @llvm.kgpu.global.iget.reg.i32.p0i32(i32* @dst, i32 0, i32 1)
  %sp = inttoptr i32 %s to [2 x i128] addrspace(1)*
  %tp = inttoptr i32 %t to [COUNT x i128] addrspace(1)*
  %xp = getelementptr [2 x i128], [2 x i128] addrspace(1)* %sp, i32 %i, i32 0
  %yp = getelementptr [2 x i128], [2 x i128] addrspace(1)* %sp, i32 %i, i32 1
  %xq = bitcast i128 addrspace(1)* %xp to iW addrspace(1)*
  %yq = bitcast i128 addrspace(1)* %yp to iW addrspace(1)*
  %x = load iW, iW addrspace(1)* %xq, align 4
  %y = load iW, iW addrspace(1)* %yq, align 1
  %n = urem iW %y, WIDTH
  %d = or iW %y, 1
  %least = shl iW 1, LAST
  %is.least = icmp eq iW %x, %least
  %m = select i1 %is.least, iW 0, iW %x
  %shifted = shl iW %x, %n
  %less = icmp slt iW %x, %y
  %sum = call {iW, i1} @llvm.uadd.with.overflow.iW(iW %x, iW %y)
  %signed = call {iW, i1} @llvm.ssub.with.overflow.iW(iW %x, iW %y)
  %product = call {iW, i1} @llvm.umul.with.overflow.iW(iW %x, iW %y)
  %half = insertelement <2 x iW> undef, iW %x, i32 0
  %pair = insertelement <2 x iW> %half, iW %y, i32 1
  %joined = bitcast <2 x iW> %pair to iTWICE
  %high = lshr iTWICE %joined, LAST
  %slot = alloca <2 x iW>
  store <2 x iW> %pair, <2 x iW>* %slot
  %kept = load <2 x iW>, <2 x iW>* %slot
  %place = zext i1 %less to i32
)";

// Appends the operations to Text, closes main and fills in the placeholders. The order of the
// calls to Add fixes the numbers of the results, which fold() reproduces because it meets the
// stores in the same order.
static std::string writeShader(unsigned Width) {
  std::string Body;
  unsigned Count = 0;
  // Result N is widened to i128 and stored in column N of the item's row. Zero extension makes the
  // unused high bits comparable too, as asNumber() extends the expected value in the same way.
  const auto Add = [&](const char *Operation, const Twine &Type) {
    const std::string N = utostr(Count++);
    Body += ("%r" + N + " = " + Operation + "\n%w" + N + " = zext " + Type +
             " %r" + N + " to i128\n%p" + N +
             " = getelementptr [COUNT x i128], [COUNT x i128] addrspace(1)* "
             "%tp, i32 %i, i32 " +
             N + "\nstore i128 %w" + N + ", i128 addrspace(1)* %p" + N +
             ", align 4\n")
                .str();
  };
  for (const char *Operation : Operations)
    Add(Operation, "iW");
  for (const char *Predicate : Predicates)
    Add(Predicate, "i1");
  // bswap is only defined for a whole, even number of bytes. So i16 has 41 results per item, and
  // i17 has 40.
  if (Width % 16 == 0)
    Add("call iW @llvm.bswap.iW(iW %x)", "iW");
  // The regular expression for 128 bits looks for the literal iW, so it has to run before the
  // placeholders are replaced. The predicates keep their zext from i1.
  std::string Result = Text + Body + "ret void\n}\n";
  // zext from i128 to i128 would be invalid.
  if (Width == 128)
    Result = std::regex_replace(Result, std::regex("zext iW (%r\\d+) to i128"),
                                "or i128 $1, 0");
  // COUNT is only known here, after the last Add, although Text already uses it in the type of
  // %tp.
  const std::pair<const char *, std::string> Names[] = {
      {"iW", "i" + utostr(Width)},
      {"WIDTH", utostr(Width)},
      {"TWICE", utostr(2 * Width)},
      {"LAST", utostr(Width - 1)},
      {"COUNT", utostr(Count)}};
  for (const auto &[Name, Value] : Names)
    Result = std::regex_replace(Result, std::regex(Name), Value);
  return Result;
}

using Number = std::array<uint64_t, 2>;

// The low word comes first, like an i128 in the little-endian data layout of the shader.
static Number asNumber(const APInt &X) {
  const APInt Wide = X.zext(128);
  return {Wide.extractBitsAsZExtValue(64, 0),
          Wide.extractBitsAsZExtValue(64, 64)};
}

/// Interprets \p F with LLVM's constant folder. Returns its result or, if it
/// has none, the numbers that it stores.
static std::vector<Number> fold(Function &F,
                                DenseMap<Value *, Constant *> Known) {
  // Walks the instructions once in their order and follows no branches, so it suits straight-line
  // functions only. Known maps the original instructions to their values; it is passed by value,
  // so each call starts from its own operands.
  std::vector<Number> Stored;
  DenseMap<Value *, Constant *> Variables;
  for (Instruction &I : instructions(F)) {
    Instruction *Copy = I.clone();
    for (Use &Operand : Copy->operands())
      if (Constant *C = Known.lookup(Operand))
        Operand = C;
    // The cast requires that the stored or returned value has been folded to an integer constant;
    // an operation that the folder can't evaluate ends the test here.
    const auto GetNumber = [&] {
      return asNumber(cast<ConstantInt>(Copy->getOperand(0))->getValue());
    };
    auto *Call = dyn_cast<CallInst>(Copy);
    // A store to an alloca is a variable and not a result. It is remembered as a whole constant,
    // such as the vector in %slot, for the loads that follow.
    if (isa<StoreInst>(Copy) && isa<AllocaInst>(Copy->getOperand(1))) {
      Variables[Copy->getOperand(1)] = cast<Constant>(Copy->getOperand(0));
    } else if (isa<LoadInst>(Copy) && Variables.count(Copy->getOperand(0))) {
      Known[&I] = Variables[Copy->getOperand(0)];
    } else if (isa<StoreInst>(Copy)) {
      // Only the value matters, so the address may stay unknown; the order of the stores gives the
      // position.
      Stored.push_back(GetNumber());
    } else if (isa<ReturnInst>(Copy) && Copy->getNumOperands()) {
      // A returned value replaces the list, so that the caller finds it at index 0. The void
      // return of main has no operand and leaves its stores alone.
      Stored = {GetNumber()};
    } else if (Call && !Call->getCalledFunction()->isDeclaration()) {
      // A function with a body is interpreted recursively with its arguments as the known values.
      // Intrinsics are declarations and go to the constant folder below.
      Function &Callee = *Call->getCalledFunction();
      DenseMap<Value *, Constant *> Arguments;
      for (Argument &A : Callee.args())
        Arguments[&A] = cast<Constant>(Call->getArgOperand(A.getArgNo()));
      Known[&I] = ConstantInt::get(
          F.getContext(),
          APInt(I.getType()->getIntegerBitWidth(), fold(Callee, Arguments)[0]));
    } else if (!Known.count(&I)) {
      // The loads of %x and %y are already known and must keep the given numbers. What doesn't
      // fold, such as the local id and the addresses made from it, just stays unknown.
      if (Constant *C =
              ConstantFoldInstruction(Copy, F.getParent()->getDataLayout()))
        Known[&I] = C;
    }
    Copy->deleteValue();
  }
  return Stored;
}

/// Returns a random number of random magnitude, including the limits of the
/// type.
static APInt makeNumber(unsigned Width, std::mt19937_64 &Random) {
  // The shift leaves at least one random bit, and inverting about a third of the numbers makes
  // values near the upper end, or small negative ones. For i8, 0xB4 shifted by 5 is 5, and
  // inverted 0xFA, which is -6.
  APInt X(Width, Number{Random(), Random()});
  X.lshrInPlace(Random() % Width);
  return Random() % 3 ? X : ~X;
}

static void compare(unsigned Width, uint32_t Chip, uint32_t Level) {
  const std::string Source = writeShader(Width);
  // Has to outlive the module, so it is declared before it.
  LLVMContext Context;
  SMDiagnostic Error;
  const std::unique_ptr<Module> M = parseAssemblyString(Source, Error, Context);
  ASSERT_TRUE(M) << Error.getMessage().str() << Error.getLineContents().str();
  Function &Main = *M->getFunction("main");
  Value *X = Main.getValueSymbolTable()->lookup("x"),
        *Y = Main.getValueSymbolTable()->lookup("y");

  // Seeded with the width, so that each run and both levels get the same numbers.
  std::mt19937_64 Random(Width);
  std::vector<Number> Input, Expected;
  for (unsigned I = 0; I != NumItems; ++I) {
    // Every eighth pair has equal operands, which random numbers of large widths would hardly ever
    // give, so that the comparisons see equality as well.
    const APInt A = makeNumber(Width, Random),
                B = I % 8 ? makeNumber(Width, Random) : A;
    // Two numbers per item, in the layout of the [2 x i128] that the shader indexes with its local
    // id.
    Input.insert(Input.end(), {asNumber(A), asNumber(B)});
    const auto Results = fold(Main, {{X, ConstantInt::get(Context, A)},
                                     {Y, ConstantInt::get(Context, B)}});
    // Appends one row per item, which matches the [COUNT x i128] rows that the shader writes.
    Expected.insert(Expected.end(), Results.begin(), Results.end());
  }

  std::string Object;
  ASSERT_EQ(model::Shader::compile(Source, Chip, Object, Level), "");
  model::Shader Shader(Object);
  model::GlobalMemory Memory(false);
  const auto *First = reinterpret_cast<const uint8_t *>(Input.data());
  // One slot for each expected result: for i17, 64 items with 40 results of 16 bytes, which is
  // 40960 bytes.
  const uint64_t Target =
      Memory.allocate("dst", std::vector<uint8_t>(Bytes * Expected.size()));
  Shader.setUniform("dst", Target);
  Shader.setUniform(
      "src", Memory.allocate("src", {First, First + Bytes * Input.size()}));
  ASSERT_EQ(Shader.dispatch(NumItems, Memory), "");
  std::vector<Number> Got(Expected.size());
  std::memcpy(Got.data(), Memory.contents(Target).data(), Bytes * Got.size());
  // Undoes the layout for the message. With 40 results per item, N = 85 is result 5, the sdiv, of
  // item 2, whose operands are Input[4] and Input[5]. The message shows only the low 64 bits of
  // each operand.
  const size_t Count = Expected.size() / NumItems;
  for (size_t N = 0; N != Got.size(); ++N)
    ASSERT_EQ(Got[N], Expected[N])
        << "result " << N % Count << " of " << Input[N / Count * 2][0]
        << " and " << Input[N / Count * 2 + 1][0];
}

TEST(Widths, ComputeWhatTheFolderSays) {
  const char *Chip = std::getenv("KCLC_TEST_CHIP");
  // The variable is read as a hexadecimal number, with or without 0x.
  const uint32_t Id = Chip ? std::strtoul(Chip, nullptr, 16) : 0x44021400;
  ASSERT_TRUE(initializeTargetFeaturesOnce(Id));
  for (unsigned Width : {2,  3,  7,  8,  12, 16, 17, 24,  31,  32, 33,
                         40, 48, 63, 64, 65, 80, 96, 100, 127, 128})
    for (uint32_t Level : {0, 2}) {
      // Names the case in a failure message. A failed assertion only leaves compare(), so the
      // remaining widths and levels are still tested.
      SCOPED_TRACE("i" + std::to_string(Width) + " at level " +
                   std::to_string(Level));
      compare(Width, Id, Level);
    }
}
