//===- EmulateI64Test.cpp - Pairs of words compute as 64 bits do ----------===//
//
// Each function runs in the infrastructure's interpreter as it is written and
// as the pass leaves it. Functions that are called like an intrinsic without
// "llvm." stand in for it.
//
//===----------------------------------------------------------------------===//

#include "Transforms/Int64/EmulateI64.h"
#include "IR/KContext.h"
#include "llvm/AsmParser/Parser.h"
#include "llvm/ExecutionEngine/GenericValue.h"
#include "llvm/ExecutionEngine/Interpreter.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/LegacyPassManager.h"
#include "llvm/IR/Module.h"
#include "llvm/IR/Verifier.h"
#include "llvm/Linker/Linker.h"
#include "llvm/Support/SourceMgr.h"
#include "gtest/gtest.h"
#include <cmath>
#include <cstring>
#include <random>

using namespace llvm;

static const char *const StandIns = R"(
  define i32 @kgpu.extract.lo(i64 %x) {
    %r = trunc i64 %x to i32
    ret i32 %r
  }
  define i32 @kgpu.extract.hi(i64 %x) {
    %s = lshr i64 %x, 32
    %r = trunc i64 %s to i32
    ret i32 %r
  }
  define i64 @kgpu.compose.i64(i32 %lo, i32 %hi) {
    %a = zext i32 %lo to i64
    %b = zext i32 %hi to i64
    %c = shl i64 %b, 32
    %r = or i64 %a, %c
    ret i64 %r
  }
  define i32 @kgpu.mulhi(i32 %x, i32 %y) {
    %a = zext i32 %x to i64
    %b = zext i32 %y to i64
    %p = mul i64 %a, %b
    %s = lshr i64 %p, 32
    %r = trunc i64 %s to i32
    ret i32 %r
  }
  define <2 x i32> @kgpu.icreate.map2.v2i32.i32(i32 %lo, i32 %hi) {
    %a = insertelement <2 x i32> undef, i32 %lo, i32 0
    %r = insertelement <2 x i32> %a, i32 %hi, i32 1
    ret <2 x i32> %r
  }
  define i32 @kgpu.iload.component.i32.p0v2i32(<2 x i32>* %p, i32 %c, i32 %a, i32 %v) {
    %q = bitcast <2 x i32>* %p to i32*
    %e = getelementptr i32, i32* %q, i32 %c
    %r = load i32, i32* %e
    ret i32 %r
  }
  declare i32 @llvm.ctlz.i32(i32, i1)
  declare i32 @llvm.cttz.i32(i32, i1)
  define i32 @clz.i32(i32 %x) {
    %r = call i32 @llvm.ctlz.i32(i32 %x, i1 false)
    ret i32 %r
  }
  define i32 @ctz.i32(i32 %x) {
    %r = call i32 @llvm.cttz.i32(i32 %x, i1 false)
    ret i32 %r
  }
  define { i32, i1 } @uadd.with.overflow.i32(i32 %x, i32 %y) {
    %s = add i32 %x, %y
    %o = icmp ult i32 %s, %x
    %a = insertvalue { i32, i1 } undef, i32 %s, 0
    %r = insertvalue { i32, i1 } %a, i1 %o, 1
    ret { i32, i1 } %r
  }
  define { i32, i1 } @usub.with.overflow.i32(i32 %x, i32 %y) {
    %s = sub i32 %x, %y
    %o = icmp ult i32 %x, %y
    %a = insertvalue { i32, i1 } undef, i32 %s, 0
    %r = insertvalue { i32, i1 } %a, i1 %o, 1
    ret { i32, i1 } %r
  }
)";

namespace {
/// The function i64 @f(i64, i64) of a module, ready to be called.
class Program {
public:
  Program(const std::string &Text, bool Emulate) {
    std::unique_ptr<Module> M = parse(Text);
    if (Emulate) {
      legacy::PassManager Passes;
      Passes.add(createKGPUI64EmulatePass());
      Passes.run(*M);
      checkWidths(*M);
      Linker::linkModules(*M, parse(StandIns));
      for (Function &F : make_early_inc_range(*M)) {
        StringRef Name = F.getName();
        if (Name.consume_front("llvm."))
          if (Function *StandIn = M->getFunction(Name)) {
            F.replaceAllUsesWith(StandIn);
            F.eraseFromParent();
          }
      }
    }
    EXPECT_FALSE(verifyModule(*M, &errs())) << Text;
    F = M->getFunction("f");
    Engine.reset(EngineBuilder(std::move(M))
                     .setEngineKind(EngineKind::Interpreter)
                     .create());
  }

  uint64_t run(uint64_t X, uint64_t Y) {
    GenericValue Arguments[2];
    Arguments[0].IntVal = APInt(64, X);
    Arguments[1].IntVal = APInt(64, Y);
    return Engine->runFunction(F, Arguments).IntVal.getZExtValue();
  }

private:
  std::unique_ptr<Module> parse(const std::string &Text) {
    SMDiagnostic Error;
    std::unique_ptr<Module> M = parseAssemblyString(Text, Error, Context);
    EXPECT_TRUE(M) << Error.getMessage().str() << Text;
    return M;
  }

  /// No arithmetic on 64 bits is left.
  static void checkWidths(Module &M) {
    for (Function &F : M)
      for (Instruction &I : instructions(F))
        EXPECT_FALSE((isa<BinaryOperator>(I) || isa<CmpInst>(I) ||
                      isa<SelectInst>(I) || isa<PHINode>(I)) &&
                     I.getOperand(0)->getType()->isIntegerTy(64));
  }

  KContext Context;
  Function *F = nullptr;
  std::unique_ptr<ExecutionEngine> Engine;
};

/// Values where carries, signs and widths change, and random ones.
std::vector<uint64_t> makeOperands() {
  std::vector<uint64_t> Values = {0,           1,          31,
                                  32,          33,         63,
                                  ~0ull,       1ull << 63, (1ull << 63) - 1,
                                  1ull << 32,  0xFFFFFFFF, 0xFFFFFFFF00000000,
                                  0x100000001, 1ull << 31, 12345678901234567};
  std::mt19937_64 Random(5);
  for (int I = 0; I < 12; ++I)
    Values.push_back(Random() >> 5 * I);
  return Values;
}

void compare(const std::string &Text) {
  Program Plain(Text, false), Emulated(Text, true);
  const std::vector<uint64_t> Values = makeOperands();
  for (uint64_t X : Values)
    for (uint64_t Y : Values)
      ASSERT_EQ(Emulated.run(X, Y), Plain.run(X, Y))
          << std::hex << X << ' ' << Y << '\n'
          << Text;
}
} // namespace

TEST(EmulateI64, Operations) {
  // Each computes %r from %x and %y; %n is a shift amount, %d no zero.
  const char *const Bodies[] = {
      "%r = add i64 %x, %y",
      "%r = sub i64 %x, %y",
      "%r = mul i64 %x, %y",
      "%r = and i64 %x, %y",
      "%r = xor i64 %x, -2",
      "%r = shl i64 %x, %n",
      "%r = lshr i64 %x, %n",
      "%r = ashr i64 %x, %n",
      "%r = shl i64 %x, 32",
      "%r = shl i64 %x, 0",
      "%r = ashr i64 %x, 40",
      "%r = udiv i64 %x, %d",
      "%r = urem i64 %x, %d",
      "%r = sdiv i64 %x, %d",
      "%r = srem i64 %x, %d",
      "%t = trunc i64 %x to i16\n%r = sext i16 %t to i64",
      "%t = trunc i64 %x to i32\n%r = zext i32 %t to i64",
      "%r = call i64 @llvm.ctlz.i64(i64 %x, i1 false)",
      "%r = call i64 @llvm.cttz.i64(i64 %x, i1 false)",
      "%r = call i64 @llvm.ctpop.i64(i64 %x)",
      "%p = alloca i64\nstore i64 %x, i64* %p\n%l = load i64, i64* %p\n"
      "%r = add i64 %l, %y",
      "%b = bitcast i64 %x to <2 x i32>\n%e = extractelement <2 x i32> %b, "
      "i32 1\n%r = zext i32 %e to i64",
  };
  for (const char *Body : Bodies)
    compare("declare i64 @llvm.ctlz.i64(i64, i1)\n"
            "declare i64 @llvm.cttz.i64(i64, i1)\n"
            "declare i64 @llvm.ctpop.i64(i64)\n"
            "define i64 @f(i64 %x, i64 %y) {\n%n = and i64 %y, 63\n"
            "%d = or i64 %y, 1\n" +
            std::string(Body) + "\nret i64 %r\n}\n");
}

TEST(EmulateI64, HighProducts) {
  const auto Multiply = [](const std::string &Name) {
    return "declare i64 @llvm.kgpu." + Name +
           "(i64, i64)\ndefine i64 @f(i64 %x, i64 %y) {\n%r = call i64 "
           "@llvm.kgpu." +
           Name + "(i64 %x, i64 %y)\nret i64 %r\n}";
  };
  Program Unsigned(Multiply("mulhi64"), true),
      Signed(Multiply("mulshi64"), true);
  for (uint64_t X : makeOperands())
    for (uint64_t Y : makeOperands()) {
      ASSERT_EQ(Unsigned.run(X, Y), uint64_t((unsigned __int128)X * Y >> 64));
      ASSERT_EQ(Signed.run(X, Y),
                uint64_t((__int128)int64_t(X) * int64_t(Y) >> 64));
    }
}

TEST(EmulateI64, Compares) {
  for (const char *Predicate :
       {"eq", "ne", "ugt", "uge", "ult", "ule", "sgt", "sge", "slt", "sle"})
    compare("define i64 @f(i64 %x, i64 %y) {\n%c = icmp " +
            std::string(Predicate) +
            " i64 %x, %y\n%r = select i1 %c, i64 %x, i64 7\nret i64 %r\n}\n");
}

TEST(EmulateI64, ControlFlow) {
  compare(R"(
    define i64 @f(i64 %x, i64 %y) {
    entry:
      %n = and i64 %y, 15
      br label %loop
    loop:
      %i = phi i64 [ 0, %entry ], [ %next, %loop ]
      %sum = phi i64 [ %x, %entry ], [ %more, %loop ]
      %more = add i64 %sum, %i
      %next = add i64 %i, 4294967295
      %c = icmp ult i64 %i, 40000000000
      br i1 %c, label %loop, label %choose
    choose:
      switch i64 %n, label %other [ i64 1, label %one
                                    i64 3, label %done
                                    i64 5, label %one ]
    one:
      br label %done
    other:
      br label %done
    done:
      %r = phi i64 [ %more, %one ], [ 9, %other ], [ %sum, %choose ]
      ret i64 %r
    })");
}

// The interpreter converts by the host's rules, which say nothing about values
// that do not fit: those are compared with what OpenCL programs may expect.
TEST(EmulateI64, FloatingPoint) {
  const auto Convert = [](const std::string &Operation) {
    return "define i64 @f(i64 %x, i64 %y) {\n" + Operation + "\nret i64 %r\n}";
  };
  const std::string BitsToFloat = "%t = trunc i64 %x to i32\n"
                                  "%a = bitcast i32 %t to float\n";
  const std::string FloatToBits = "%b = bitcast float %a to i32\n"
                                  "%r = zext i32 %b to i64\n";
  Program FromSigned(Convert("%a = sitofp i64 %x to float\n" + FloatToBits),
                     true);
  Program FromUnsigned(Convert("%a = uitofp i64 %x to float\n" + FloatToBits),
                       true);
  Program ToSigned(Convert(BitsToFloat + "%r = fptosi float %a to i64"), true);
  Program ToUnsigned(Convert(BitsToFloat + "%r = fptoui float %a to i64"),
                     true);
  const auto Bits = [](float X) {
    uint32_t Word;
    std::memcpy(&Word, &X, sizeof(Word));
    return Word;
  };
  for (uint64_t X : makeOperands()) {
    EXPECT_EQ(FromSigned.run(X, 0), Bits(float(int64_t(X)))) << std::hex << X;
    EXPECT_EQ(FromUnsigned.run(X, 0), Bits(float(X))) << std::hex << X;
  }
  for (float X : {0.0f, 0.75f, 2.5f, 1e6f, 3e9f, 1.5e12f, 9e18f})
    for (float Value : {X, -X}) {
      EXPECT_EQ(int64_t(ToSigned.run(Bits(Value), 0)), int64_t(Value)) << Value;
      EXPECT_EQ(ToUnsigned.run(Bits(Value), 0), Value < 0 ? 0 : uint64_t(Value))
          << Value;
    }
  EXPECT_EQ(ToSigned.run(Bits(1e30f), 0), uint64_t(INT64_MAX));
  EXPECT_EQ(ToSigned.run(Bits(-1e30f), 0), uint64_t(INT64_MIN));
  EXPECT_EQ(ToSigned.run(Bits(NAN), 0), 0u);
  EXPECT_EQ(ToUnsigned.run(Bits(1.8e19f), 0), uint64_t(1.8e19f));
  EXPECT_EQ(ToUnsigned.run(Bits(1e30f), 0), UINT64_MAX);
}
