//===- RunFixture.h - Run IR on the reference machine -----------*- C++ -*-===//
//
// Kernels pass the code generator and are executed, so that tests check the
// results of instructions, however they were selected.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_TEST_CODEGENSELECT_RUNFIXTURE_H
#define KCLC_TEST_CODEGENSELECT_RUNFIXTURE_H

#include "Runtime.h"
#include "llvm/ADT/StringRef.h"
#include "llvm/ADT/StringSwitch.h"
#include <cmath>
#include <cstring>
#include <functional>
#include <gtest/gtest.h>
#include <limits>

namespace llvm {

// Operand types, named like those of IR.
using i8 = int8_t;
using i16 = int16_t;
using i32 = int32_t;
using u8 = uint8_t;
using u16 = uint16_t;
using u32 = uint32_t;

/// Compiles the kernel "k" of a module and runs it for \p Items work-items.
/// Returns an error message, which is empty after a success.
std::string runKernel(StringRef IR, unsigned Items,
                      std::vector<model::HostArgument> &Arguments,
                      bool Is64Bit = false);

/// The name of a type in IR. Signed and unsigned integers are one type there.
template <typename T> constexpr const char *getIRTypeName() {
  if constexpr (std::is_same_v<T, float>)
    return "float";
  else
    return sizeof(T) == 1 ? "i8" : sizeof(T) == 2 ? "i16" : "i32";
}

/// Values around the ends of ranges, and some in between.
template <typename T> std::vector<T> getValues() {
  using Limits = std::numeric_limits<T>;
  if constexpr (std::is_floating_point_v<T>) {
    return {0.0f,
            -0.0f,
            0.25f,
            0.5f,
            1.0f,
            -1.0f,
            1.5f,
            -2.5f,
            3.0f,
            -127.75f,
            255.5f,
            1000.0f,
            1e-6f,
            -3e+10f,
            1e+30f,
            Limits::infinity(),
            -Limits::infinity(),
            Limits::quiet_NaN()};
  } else {
    std::vector<T> Values = {0, 1, 2, 3, 5, 7, 10, 100, T(-1), T(-2), T(-7)};
    for (unsigned Bit : {7, 8, 15, 16, 23, 24, 31})
      if (Bit < 8 * sizeof(T))
        for (int Offset : {-1, 0, 1})
          Values.push_back(T((uint64_t(1) << Bit) + Offset));
    uint64_t State = 1;
    for (int I = 0; I < 12; ++I) {
      State = State * 6364136223846793005 + 1442695040888963407;
      Values.push_back(T(State >> 33 >> I));
    }
    return Values;
  }
}

/// A function of the operands A and B.
#define OF(...) [&](auto A, auto B) { return __VA_ARGS__; }

/// All pairs of values, as the operands %a and %b of the expressions below.
template <typename Operand> struct Pairs {
  std::vector<Operand> A, B;

  Pairs() {
    for (Operand X : getValues<Operand>())
      for (Operand Y : getValues<Operand>()) {
        A.push_back(X);
        B.push_back(Y);
      }
  }
};

/// Runs \p Body, which makes %r of %a and %b, for all pairs. \p Declarations
/// are those of the intrinsics that it calls.
template <typename Result, typename Operand>
std::vector<Result> compute(StringRef Body, StringRef Declarations,
                            const Pairs<Operand> &Values) {
  std::string In = getIRTypeName<Operand>(), Out = getIRTypeName<Result>();
  std::string InPtr = In + " addrspace(1)*", OutPtr = Out + " addrspace(1)*";
  std::string IR = "define spir_kernel void @k(" + OutPtr + " %out, " + InPtr +
                   " %in0, " + InPtr + R"( %in1) "kgpu.attr"="kernel" {
  %i = call i32 @llvm.opencl.get.global.id(i32 0)
  %pa = getelementptr )" +
                   In + ", " + InPtr + R"( %in0, i32 %i
  %a = load )" + In +
                   ", " + InPtr + R"( %pa
  %pb = getelementptr )" +
                   In + ", " + InPtr + R"( %in1, i32 %i
  %b = load )" + In +
                   ", " + InPtr + " %pb\n" + Body.str() +
                   "\n  %pr = getelementptr " + Out + ", " + OutPtr +
                   R"( %out, i32 %i
  store )" + Out + " %r, " +
                   OutPtr + R"( %pr
  ret void
}
declare i32 @llvm.opencl.get.global.id(i32)
)" + Declarations.str();

  std::vector<model::HostArgument> Arguments(3);
  auto Fill = [&](unsigned N, const void *Data, size_t Size) {
    Arguments[N].What = model::HostArgument::Buffer;
    Arguments[N].Bytes.resize(Size);
    if (Data)
      std::memcpy(Arguments[N].Bytes.data(), Data, Size);
  };
  size_t Count = Values.A.size();
  Fill(0, nullptr, Count * sizeof(Result));
  Fill(1, Values.A.data(), Count * sizeof(Operand));
  Fill(2, Values.B.data(), Count * sizeof(Operand));
  std::string Problem = runKernel(IR, Count, Arguments);
  EXPECT_EQ(Problem, "") << IR;
  if (!Problem.empty())
    return {};
  std::vector<Result> Results(Count);
  std::memcpy(Results.data(), Arguments[0].Bytes.data(),
              Count * sizeof(Result));
  return Results;
}

/// Compares the results of \p Body with \p Expected. Where \p IsDefined is
/// given and false any result is right; floats may differ by \p Tolerance,
/// relative to their size.
template <typename Result, typename Operand, typename Function>
void check(StringRef Body, Function Expected, StringRef Declarations = "",
           std::function<bool(Operand, Operand)> IsDefined = nullptr,
           double Tolerance = 0) {
  SCOPED_TRACE(Body.str());
  Pairs<Operand> Values;
  std::vector<Result> Results =
      compute<Result, Operand>(Body, Declarations, Values);
  unsigned Wrong = 0;
  for (size_t I = 0; I < Results.size() && Wrong < 5; ++I) {
    Operand A = Values.A[I], B = Values.B[I];
    if (IsDefined && !IsDefined(A, B))
      continue;
    Result Got = Results[I], Want = Expected(A, B);
    if (Got == Want || (Got != Got && Want != Want) ||
        (std::isfinite(double(Want)) &&
         std::abs(double(Got) - Want) <= std::abs(Tolerance * Want)))
      continue;
    ++Wrong;
    ADD_FAILURE() << "a = " << +A << ", b = " << +B << ": " << +Got << ", not "
                  << +Want;
  }
}

} // namespace llvm

#endif // KCLC_TEST_CODEGENSELECT_RUNFIXTURE_H
