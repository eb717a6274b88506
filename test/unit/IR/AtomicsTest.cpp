//===- AtomicsTest.cpp - Expanded atomics compute the same ----------------===//
//
// Executes the expanded functions in LLVM's interpreter. Functions named like
// an intrinsic, but without "llvm.kgpu.", emulate it.
//
//===----------------------------------------------------------------------===//

#include "Chip/TargetFeatures.h"
#include "IR/Intrinsics/IRVerifier.h"
#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "IR/Rewrite/Atomic64.h"
#include "Parse.h"
#include "llvm/ExecutionEngine/GenericValue.h"
#include "llvm/ExecutionEngine/Interpreter.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/LegacyPassManager.h"
#include "llvm/Support/raw_ostream.h"
#include "llvm/Transforms/Scalar.h"

using namespace llvm;

namespace {
// Runs an atomic before and after expansion is out of the question, so tests compare with known
// results. The order is read, expandAtomic64, startInterpreter, then call. The context is declared
// first because it must outlive the module and the engine.
class Atomics : public testing::Test {
protected:
  /// Parses a module and finds the atomic to expand in its function "f".
  Instruction &read(const std::string &Text) {
    M = parse(C, Text);
    // The test modules declare intrinsics without attributes, so these are added before
    // startInterpreter verifies the module.
    KGPU::upgradeIntrinsicAttributes(*M);
    for (Instruction &I : instructions(*M->getFunction("f")))
      if (I.getName() == "atomic")
        return I;
    llvm_unreachable("no atomic");
  }

  void startInterpreter() {
    // Verification has to come first, while the intrinsics are still in the module; the loop below
    // removes them.
    EXPECT_FALSE(KGPU::verifyModule(*M, &errs()));
    // The loop erases functions, so the iterator must advance before the body runs.
    for (Function &F : make_early_inc_range(*M)) {
      StringRef Name = F.getName();
      if (!Name.consume_front("llvm.kgpu."))
        continue;
      Function *StandIn = M->getFunction(Name);
      ASSERT_TRUE(StandIn || F.use_empty()) << Name.str();
      if (StandIn)
        F.replaceAllUsesWith(StandIn);
      F.eraseFromParent();
    }
    // Turns the remaining atomic instructions into plain loads and stores for the interpreter.
    // With a single thread this doesn't change results.
    legacy::PassManager Passes;
    Passes.add(createLowerAtomicPass());
    Passes.run(*M);
    std::string Error;
    // The engine takes over the module, so M is null from here on and the next case has to call
    // read again.
    Engine.reset(EngineBuilder(std::move(M))
                     .setEngineKind(EngineKind::Interpreter)
                     .setErrorStr(&Error)
                     .create());
    ASSERT_TRUE(Engine) << Error;
  }

  // Integers only: each argument gets the width of its parameter, and the result is zero-extended.
  // Globals keep their values between calls, which lets "read" see what "f" stored.
  uint64_t call(const char *Name, ArrayRef<uint64_t> Arguments = None) {
    Function *F = Engine->FindFunctionNamed(Name);
    SmallVector<GenericValue, 2> Values;
    for (auto [Value, Parameter] : zip(Arguments, F->args())) {
      Values.emplace_back();
      Values.back().IntVal =
          APInt(Parameter.getType()->getIntegerBitWidth(), Value);
    }
    return Engine->runFunction(F, Values).IntVal.getZExtValue();
  }

  KContext C;
  std::unique_ptr<Module> M;
  std::unique_ptr<ExecutionEngine> Engine;
};
} // namespace

TEST_F(Atomics, Instructions64) {
  // If the chip has minimum and maximum, only operations without an instruction
  // become loops.
  ASSERT_TRUE(initializeTargetFeaturesOnce(0x44021400));
  // Memory starts as 0xFFFF'FFFF and the operand is 2. The sum 0x1'0000'0001 needs a carry into
  // the high word. The signed maximum keeps the old value, as it is positive in 64 bits.
  const struct {
    const char *Operation;
    uint64_t Result;
    bool IsNative;
  } Cases[] = {{"add", 0x1'0000'0001, false},
               {"sub", 0xFFFF'FFFD, false},
               {"and", 2, false},
               {"xchg", 2, true},
               {"umin", 2, true},
               {"max", 0xFFFF'FFFF, true}};
  for (auto &Case : Cases) {
    SCOPED_TRACE(Case.Operation);
    Instruction &Atomic =
        read(R"(
      @memory = global i64 4294967295
      define i64 @f() {
        %atomic = atomicrmw )" +
             std::string(Case.Operation) + R"( i64* @memory, i64 2 seq_cst
        ret i64 %atomic
      }
      define i64 @read() {
        %value = load i64, i64* @memory
        ret i64 %value
      }
    )");
    KGPU::expandAtomic64(Atomic, false, /*UseNativeMinMax=*/true);
    // A loop needs more blocks, so a single one means that the instruction was kept.
    EXPECT_EQ(M->getFunction("f")->size() == 1, Case.IsNative);
    startInterpreter();
    // An atomicrmw returns the value from before the operation.
    EXPECT_EQ(call("f"), 0xFFFF'FFFFu);
    EXPECT_EQ(call("read"), Case.Result);
  }
}

// The buffer compares and exchanges two words. Another agent writes to it once
// while the loop executes.
TEST_F(Atomics, Buffers64) {
  ASSERT_TRUE(initializeTargetFeaturesOnce(0x44021400));
  // Operation 3 adds 5. The load returns 0xFFFF'FFFF and then raises memory to 0x1'FFFF'FFFF, so
  // the first exchange fails. The second try starts from the value which that exchange returned
  // and stores 0x2'0000'0004. Loading again in each round would change memory each time, and no
  // exchange could succeed.
  const struct {
    unsigned Operation;
    uint64_t Result;
  } Cases[] = {
      {3, 0x2'0000'0004}, {5, 5}, {8, 0x1'FFFF'FFFF}, {11, 0x1'FFFF'FFFF}};
  for (auto &Case : Cases) {
    Instruction &Atomic =
        read(R"(
      declare i64 @llvm.kgpu.atomic64.op.uav.i64.i32(i32, i32, i32, i32, i32, i64, i64, i32)
      @memory = global [2 x i64] [i64 4294967295, i64 0]
      define i64 @f() {
        %atomic = call i64 @llvm.kgpu.atomic64.op.uav.i64.i32(i32 0, i32 7, i32 8, i32 )" +
             std::to_string(Case.Operation) + R"(, i32 9, i64 5, i64 0, i32 0)
        ret i64 %atomic
      }
      define i64 @read() {
        %value = load i64, i64* bitcast ([2 x i64]* @memory to i64*)
        ret i64 %value
      }
      define <4 x i32> @load.uav.v4i32.i32(i32 %attributes, i32 %a, i32 %b, i32 %address) {
        %words = load <4 x i32>, <4 x i32>* bitcast ([2 x i64]* @memory to <4 x i32>*)
        %value = load i64, i64* bitcast ([2 x i64]* @memory to i64*)
        %changed = add i64 %value, 4294967296
        store i64 %changed, i64* bitcast ([2 x i64]* @memory to i64*)
        ret <4 x i32> %words
      }
      define i64 @umax.i64(i64 %a, i64 %b) {
        %greater = icmp ugt i64 %a, %b
        %max = select i1 %greater, i64 %a, i64 %b
        ret i64 %max
      }
      define <2 x i32> @atomic64.op.uav.v2i32.i32(i32 %attributes, i32 %a, i32 %b, i32 %kind, i32 %address, <2 x i32> %new, <2 x i32> %expected, i32 %c) {
        %old = load i64, i64* bitcast ([2 x i64]* @memory to i64*)
        %newbits = bitcast <2 x i32> %new to i64
        %expectedbits = bitcast <2 x i32> %expected to i64
        %same = icmp eq i64 %old, %expectedbits
        %exchange = icmp eq i32 %kind, 5
        %write = or i1 %same, %exchange
        %stored = select i1 %write, i64 %newbits, i64 %old
        store i64 %stored, i64* bitcast ([2 x i64]* @memory to i64*)
        %result = bitcast i64 %old to <2 x i32>
        ret <2 x i32> %result
      }
    )");
    KGPU::expandAtomic64(Atomic, false, false);
    startInterpreter();
    // Operation 5 exchanges without a previous load, so it sees the initial value. The others
    // return the value after the other agent's write.
    EXPECT_EQ(call("f"), Case.Operation == 5 ? 0xFFFF'FFFF : 0x1'FFFF'FFFF);
    EXPECT_EQ(call("read"), Case.Result);
  }
}
