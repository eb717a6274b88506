//===- InterpretedIR.h - IR that runs in the interpreter --------*- C++ -*-===//
//
// Tests of passes compute a function as it is written and as passes leave it.
// Functions that are called like an intrinsic without "llvm." stand in for it.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_TEST_UNIT_INTERPRETEDIR_H
#define KCLC_TEST_UNIT_INTERPRETEDIR_H

#include "IR/KContext.h"
#include "IR/KGPUIntrinsics.h"
#include "llvm/AsmParser/Parser.h"
#include "llvm/ExecutionEngine/GenericValue.h"
#include "llvm/ExecutionEngine/Interpreter.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/LegacyPassManager.h"
#include "llvm/IR/Module.h"
#include "llvm/IR/Verifier.h"
#include "llvm/Linker/Linker.h"
#include "llvm/Pass.h"
#include "llvm/Support/SourceMgr.h"
#include "gtest/gtest.h"

namespace llvm {

inline const char *const StandIns = R"(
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
  define i32 @kgpu.mulshi(i32 %x, i32 %y) {
    %a = sext i32 %x to i64
    %b = sext i32 %y to i64
    %p = mul i64 %a, %b
    %s = lshr i64 %p, 32
    %r = trunc i64 %s to i32
    ret i32 %r
  }
  define i64 @kgpu.mulhi64(i64 %x, i64 %y) {
    %a = zext i64 %x to i128
    %b = zext i64 %y to i128
    %p = mul i128 %a, %b
    %s = lshr i128 %p, 64
    %r = trunc i128 %s to i64
    ret i64 %r
  }
  define i64 @kgpu.mulshi64(i64 %x, i64 %y) {
    %a = sext i64 %x to i128
    %b = sext i64 %y to i128
    %p = mul i128 %a, %b
    %s = lshr i128 %p, 64
    %r = trunc i128 %s to i64
    ret i64 %r
  }
  define i32 @kgpu.umul16(i16 %x, i16 %y) {
    %a = zext i16 %x to i32
    %b = zext i16 %y to i32
    %p = mul i32 %a, %b
    ret i32 %p
  }
  define i32 @kgpu.mul16(i16 %x, i16 %y) {
    %a = sext i16 %x to i32
    %b = sext i16 %y to i32
    %p = mul i32 %a, %b
    ret i32 %p
  }
  define i16 @kgpu.uadd.shr.i16(i16 %x, i16 %y) {
    %a = zext i16 %x to i32
    %b = zext i16 %y to i32
    %p = add i32 %a, %b
    %s = lshr i32 %p, 1
    %r = trunc i32 %s to i16
    ret i16 %r
  }
  define i32 @kgpu.uadd.shr.i32(i32 %x, i32 %y) {
    %a = zext i32 %x to i64
    %b = zext i32 %y to i64
    %p = add i64 %a, %b
    %s = lshr i64 %p, 1
    %r = trunc i64 %s to i32
    ret i32 %r
  }
  define i32 @kgpu.umul24.i32(i32 %x, i32 %y) {
    %a = shl i32 %x, 8
    %b = shl i32 %y, 8
    %c = lshr i32 %a, 8
    %d = lshr i32 %b, 8
    %p = mul i32 %c, %d
    ret i32 %p
  }
  define i32 @kgpu.smul24.i32(i32 %x, i32 %y) {
    %a = shl i32 %x, 8
    %b = shl i32 %y, 8
    %c = ashr i32 %a, 8
    %d = ashr i32 %b, 8
    %p = mul i32 %c, %d
    ret i32 %p
  }
  define i32 @kgpu.mulhi(i32 %x, i32 %y) {
    %a = zext i32 %x to i64
    %b = zext i32 %y to i64
    %p = mul i64 %a, %b
    %s = lshr i64 %p, 32
    %r = trunc i64 %s to i32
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

/// The function i64 @f(i64, i64) of a module, after some passes.
class InterpretedIR {
public:
  // The pass manager takes ownership of the passes in ToRun, so they must come from new and serve
  // one object only. With an empty ToRun the function is computed as written, which gives the
  // value to compare with.
  InterpretedIR(const std::string &Text, ArrayRef<Pass *> ToRun = {}) {
    std::unique_ptr<Module> M = parse(Text);
    legacy::PassManager Passes;
    for (Pass *P : ToRun)
      Passes.add(P);
    Passes.run(*M);
    Linker::linkModules(*M, parse(StandIns));
    // replaceIntrinsic() may erase the function it is given, so the iterator has to move on before
    // the call.
    for (Function &Intrinsic : make_early_inc_range(*M))
      replaceIntrinsic(Intrinsic);
    // verifyModule() returns true for broken IR. Checked here, it covers what the passes left as
    // well as the replaced calls.
    EXPECT_FALSE(verifyModule(*M, &errs())) << Text;
    // The passes have to keep the name "f". The lookup comes before the next statement, which
    // moves the module away; the pointer stays valid because the engine then owns the module.
    F = M->getFunction("f");
    Engine.reset(EngineBuilder(std::move(M))
                     .setEngineKind(EngineKind::Interpreter)
                     .create());
  }

  // The arguments are 64 bits wide like the parameters of f, since the interpreter computes with
  // APInt values whose widths must agree.
  uint64_t run(uint64_t X, uint64_t Y) {
    GenericValue Arguments[2];
    Arguments[0].IntVal = APInt(64, X);
    Arguments[1].IntVal = APInt(64, Y);
    return Engine->runFunction(F, Arguments).IntVal.getZExtValue();
  }

  Function &getFunction() { return *F; }

private:
  std::unique_ptr<Module> parse(const std::string &Text) {
    SMDiagnostic Error;
    // On a syntax error the result is null, and the test failure shows the parser's message with
    // the text.
    std::unique_ptr<Module> M = parseAssemblyString(Text, Error, Context);
    EXPECT_TRUE(M) << Error.getMessage().str() << Text;
    return M;
  }

  static void replaceIntrinsic(Function &F) {
    StringRef Name = F.getName();
    if (!Name.consume_front("llvm."))
      return;
    Function *StandIn = F.getParent()->getFunction(Name);
    const unsigned Id = KGPU::getIntrinsicID(F);
    // These intrinsics occur with various types, so a body is generated for each declaration
    // instead of being listed in StandIns.
    if (KGPU::isCreateMap(Id) || Id == Intrinsic::kgpu_iload_component ||
        Id == Intrinsic::kgpu_fload_component)
      StandIn = defineVectorAccess(F);
    // StandIns has no ctlz.i32, for instance, so llvm.ctlz.i32 stays a call that the interpreter's
    // own lowering handles.
    if (!StandIn)
      return;
    // Both functions need the same type here. Only once no use is left may the declaration be
    // erased.
    F.replaceAllUsesWith(StandIn);
    F.eraseFromParent();
  }

  /// Puts a vector together or loads a part of one, whatever its type.
  static Function *defineVectorAccess(Function &Intrinsic) {
    // Taking the intrinsic's own type makes the later replacement of its uses valid. The module
    // makes the name unique if "standin" is already taken.
    Function *F = Function::Create(Intrinsic.getFunctionType(),
                                   GlobalValue::InternalLinkage, "standin",
                                   Intrinsic.getParent());
    IRBuilder<> B(BasicBlock::Create(F->getContext(), "", F));
    Value *Result = UndefValue::get(F->getReturnType());
    // The return type tells the two kinds apart. To build a vector, each argument goes into the
    // lane of its own number. Otherwise the first argument is a pointer and the second counts
    // elements, not bytes: index 2 of an i32 reads at byte offset 8.
    if (F->getReturnType()->isVectorTy())
      for (Argument &Element : F->args())
        Result = B.CreateInsertElement(Result, &Element, Element.getArgNo());
    else
      Result = B.CreateLoad(
          F->getReturnType(),
          B.CreateGEP(
              F->getReturnType(),
              B.CreateBitCast(F->getArg(0), F->getReturnType()->getPointerTo()),
              F->getArg(1)));
    B.CreateRet(Result);
    return F;
  }

  // Declared before the engine and so destroyed after it, because the engine's module refers to
  // types in this context.
  KContext Context;
  Function *F = nullptr;
  std::unique_ptr<ExecutionEngine> Engine;
};

} // namespace llvm

#endif // KCLC_TEST_UNIT_INTERPRETEDIR_H
