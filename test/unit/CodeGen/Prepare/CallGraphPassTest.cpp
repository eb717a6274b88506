#include "CodeGen/Prepare/PreparePasses.h"
#include "CodeGen/State/ModuleState.h"
#include "IR/KContext.h"
#include "llvm/AsmParser/Parser.h"
#include "llvm/IR/LegacyPassManager.h"
#include "llvm/IR/Module.h"
#include "llvm/Pass.h"
#include "llvm/Support/SourceMgr.h"
#include "gtest/gtest.h"

using namespace llvm;

TEST(CallGraphPass, RecordsWhatLiesBelowEachKernel) {
  KContext Context;
  SMDiagnostic Error;
  const std::unique_ptr<Module> M = parseAssemblyString(R"(
    declare i32 addrspace(3)* @llvm.kgpu.sp.ex.lock.ptr.p3i32()
    declare i8 addrspace(3)* @llvm.kgpu.internal.alloc.lm.p3i8()
    declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32)
    define void @deep() {
      %lock = call i32 addrspace(3)* @llvm.kgpu.sp.ex.lock.ptr.p3i32()
      ret void
    }
    define void @near() {
      call void @deep()
      ret void
    }
    define spir_kernel void @caller() "kgpu.attr"="kernel" {
      call void @near()
      ret void
    }
    define spir_kernel void @first() "kgpu.attr"="kernel" {
      %block = call i8 addrspace(3)* @llvm.kgpu.internal.alloc.lm.p3i8()
      ret void
    }
    define spir_kernel void @second() "kgpu.attr"="kernel" {
      %block = call i8 addrspace(3)* @llvm.kgpu.internal.alloc.lm.p3i8()
      ret void
    }
    define spir_kernel void @leaf() "kgpu.attr"="kernel" {
      call void @llvm.opencl.reqd.work.group.size(i32 8, i32 8, i32 4)
      ret void
    })",
                                                        Error, Context);
  ASSERT_TRUE(M) << Error.getMessage().str();
  KGPU::KGPUModuleState State;
  legacy::PassManager Passes;
  Passes.add(createKGPUCallGraphSCCPass(&State));
  Passes.add(createBuiltinLocalMemoryPass());
  Passes.run(*M);

  const auto Get = [&](const char *Name) -> Function & {
    return *M->getFunction(Name);
  };
  const auto Position = [&](const char *Name) {
    return std::distance(M->begin(), Get(Name).getIterator());
  };
  EXPECT_LT(Position("deep"), Position("near"));
  EXPECT_LT(Position("near"), Position("caller"));
  EXPECT_EQ(State.Functions.getFunctionMaxCallDepth(Get("caller")), 2u);
  EXPECT_FALSE(State.Functions.isLeafFunction(Get("caller")));
  EXPECT_TRUE(State.Functions.isLeafFunction(Get("leaf")));
  EXPECT_TRUE(State.Functions.doesCallerExist(Get("deep"), &Get("caller")));
  EXPECT_FALSE(State.Functions.doesCallerExist(Get("deep"), &Get("leaf")));
  EXPECT_EQ(State.Functions.get_function_attribute(&Get("leaf"),
                                                   KGPU::FuncWorkGroupSize),
            256);
  for (const char *Kernel : {"caller", "first", "second"})
    EXPECT_EQ(State.Functions.get_function_attribute(&Get(Kernel),
                                                     KGPU::FuncUsesExtraLM),
              1)
        << Kernel;
  EXPECT_EQ(State.Functions.get_function_attribute(&Get("leaf"),
                                                   KGPU::FuncUsesExtraLM),
            0);
  EXPECT_TRUE(M->getGlobalVariable("_CL_sp_ex_lock_ptr"));
  EXPECT_TRUE(M->getGlobalVariable("_CL_extra_lm_var"));
  EXPECT_TRUE(State.HasCalls);
  EXPECT_NE(State.Functions.getModuleStackPtrReg(), 0u);
}
