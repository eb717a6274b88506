//===- IRQueriesBench.cpp - Queries of IR that passes use often -----------===//

#include "IR/AttributeWord.h"
#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "IR/KContext.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/Module.h"
#include <benchmark/benchmark.h>

using namespace llvm;

// Queries a call in a module with a hundred intrinsics.
static void getIntrinsicIDOfCall(benchmark::State &State, unsigned Id) {
  KContext C;
  Module M("m", C);
  for (unsigned Other = 0; Other != 100; ++Other)
    KGPU::getIntrinsicID(*KGPU::getDeclaration(
        &M, Intrinsic::kgpu_fcombine10 + Other % 63, Type::getFloatTy(C)));
  Function *Callee =
      Id ? KGPU::getDeclaration(&M, Id)
         : Function::Create(FunctionType::get(Type::getVoidTy(C), false),
                            Function::ExternalLinkage, "ordinary", M);
  SmallVector<Value *, 2> Arguments;
  for (Type *T : Callee->getFunctionType()->params())
    Arguments.push_back(UndefValue::get(T));
  std::unique_ptr<CallInst> Call(CallInst::Create(Callee, Arguments));
  for (auto _ : State)
    benchmark::DoNotOptimize(KGPU::getIntrinsicID(*Call));
}
BENCHMARK_CAPTURE(getIntrinsicIDOfCall, gpu, Intrinsic::kstr_barrier);
BENCHMARK_CAPTURE(getIntrinsicIDOfCall, stock, Intrinsic::trap);
BENCHMARK_CAPTURE(getIntrinsicIDOfCall, ordinary, 0);

static void getIntrinsicIDFromName(benchmark::State &State) {
  for (auto _ : State)
    benchmark::DoNotOptimize(
        KGPU::getIntrinsicIDFromName("llvm.kgpu.fcombine4.f32"));
}
BENCHMARK(getIntrinsicIDFromName);

static void getAttributeWord(benchmark::State &State) {
  KContext C;
  Module M("m", C);
  Function *F = Function::Create(FunctionType::get(Type::getVoidTy(C), false),
                                 Function::ExternalLinkage, "kernel", M);
  KGPU::setAttributeWord(*F, KGPU::AttrKernel);
  for (auto _ : State)
    benchmark::DoNotOptimize(KGPU::getAttributeWord(*F));
}
BENCHMARK(getAttributeWord);
