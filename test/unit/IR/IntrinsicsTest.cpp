/*
 * Checks the mapping between intrinsic names, identifiers and declarations. The first test looks
 * up identifiers by name; the second creates declarations from identifiers and overload types,
 * then maps them back.
 */
#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "IR/KContext.h"
#include "llvm/IR/DerivedTypes.h"
#include "llvm/IR/Module.h"
#include "llvm/Support/raw_ostream.h"
#include <gtest/gtest.h>

using namespace llvm;

TEST(Intrinsics, NamesAndIdentifiers) {
  // An overloaded intrinsic needs a dot after its base name, but the text behind it isn't checked
  // here: "fcombine2." and "gather4x.a" are found, "fcombine2" isn't. Others must match exactly,
  // so "barrier.i32" gives 0, the result for unknown names. The whole base name counts, which
  // keeps fcombine20 apart from fcombine2.
  struct {
    const char *Name;
    unsigned Id;
  } Cases[] = {
      {"llvm.kgpu.fcombine2.v2f32", Intrinsic::kgpu_fcombine2},
      {"llvm.kgpu.fcombine2.", Intrinsic::kgpu_fcombine2},
      {"llvm.kgpu.fcombine20.v4f32", Intrinsic::kgpu_fcombine20},
      {"llvm.kgpu.gather4x.a", Intrinsic::kgpu_gather4x},
      {"llvm.kgpu.gather.4x.a", Intrinsic::kgpu_gather_4x},
      {"llvm.kstr.barrier", Intrinsic::kstr_barrier},
      {"llvm.kgpu.atomic64.add.oob.i64", Intrinsic::kgpu_atomic64_add_oob},
      {"llvm.kgpu.fcombine2", 0},
      {"llvm.kstr.barrier.i32", 0},
      {"llvm.kstr.barrie", 0},
      {"llvm.", 0},
      {"llvm", 0},
      {"llvm_kstr_barrier", 0},
      {"", 0},
  };
  for (auto &Case : Cases)
    EXPECT_EQ(KGPU::getIntrinsicIDFromName(Case.Name), Case.Id) << Case.Name;
}

TEST(Intrinsics, Declarations) {
  KContext C;
  Module M("m", C);
  Type *I16 = Type::getInt16Ty(C), *I32 = Type::getInt32Ty(C),
       *I64 = Type::getInt64Ty(C), *F32 = Type::getFloatTy(C);
  auto Vec = [](Type *T, unsigned N) { return FixedVectorType::get(T, N); };
  // Types fill the overloaded places in order, starting with the result. Pointer types may be left
  // out and then point to address space 0: atomic_load_add with only i32 gets i32* and the suffix
  // .i32.p0i32. Stock intrinsics such as ctpop work the same way.
  struct {
    unsigned Id;
    std::vector<Type *> Types;
    const char *Text;
  } Cases[] = {
      {Intrinsic::kgpu_work_group_barrier,
       {},
       "@llvm.kgpu.work.group.barrier void (i32, i32)"},
      {Intrinsic::opencl_vstore_half4,
       {},
       "@llvm.opencl.vstore.half4.p0f16 void (<4 x float>, i32, half*)"},
      {Intrinsic::opencl_vstore_half4,
       {Type::getHalfTy(C)->getPointerTo(1)},
       "@llvm.opencl.vstore.half4.p1f16 void (<4 x float>, i32, half "
       "addrspace(1)*)"},
      {Intrinsic::atomic_load_add,
       {I32},
       "@llvm.atomic.load.add.i32.p0i32 i32 (i32*, i32)"},
      {Intrinsic::atomic_load_add,
       {I64, I64->getPointerTo(3)},
       "@llvm.atomic.load.add.i64.p3i64 i64 (i64 addrspace(3)*, i64)"},
      {Intrinsic::kstr_f322s16,
       {Vec(I16, 4), Vec(F32, 4)},
       "@llvm.kstr.f322s16.v4i16.v4f32 <4 x i16> (<4 x float>, i1, i8)"},
      {Intrinsic::kgpu_printf, {}, "@llvm.kgpu.printf i32 (...)"},
      {Intrinsic::kgpu_calc_offset_bary_coords,
       {},
       "@llvm.kgpu.calc.offset.bary.coords { float, float } (float, float, "
       "float, float, float, float, float, float, float, float, float, i1)"},
      {Intrinsic::opencl_prefetchf,
       {ArrayType::get(F32, 4)->getPointerTo(1)},
       "@llvm.opencl.prefetchf.p1f32 void ([4 x float] addrspace(1)*, i32)"},
      {Intrinsic::kgpu_create_handle_for_lib_i,
       {},
       "@llvm.kgpu.create.handle.for.lib.i {}* (i32)"},
      {Intrinsic::kgpu_icreate_map3,
       {Vec(I32, 3), I32},
       "@llvm.kgpu.icreate.map3.v3i32.i32 <3 x i32> (i32, i32, i32)"},
      {Intrinsic::ctpop, {I32}, "@llvm.ctpop.i32 i32 (i32)"},
  };
  for (auto &Case : Cases) {
    Function *F = KGPU::getDeclaration(&M, Case.Id, Case.Types);
    std::string Text;
    // The temporary stream is gone after this statement, so Text is complete when it is compared.
    raw_string_ostream(Text)
        << '@' << F->getName() << ' ' << *F->getFunctionType();
    EXPECT_EQ(Text, Case.Text);
    EXPECT_EQ(KGPU::getIntrinsicID(*F), Case.Id);
    // Asking again must return the existing function, not a renamed second one.
    EXPECT_EQ(KGPU::getDeclaration(&M, Case.Id, Case.Types), F);
  }
}
