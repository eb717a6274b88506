/*
 * Checks both directions between an atomic instruction's synchronization scope name and the two
 * numbers behind it, a scope and a bit mask of memory types. The first test parses IR with
 * handwritten names, the second builds fences from numbers and reads them back.
 */
#include "IR/AtomicScope.h"
#include "Parse.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/InstIterator.h"

using namespace llvm;

TEST(AtomicScope, WordsOfTheScopeName) {
  // Words missing from the name get defaults. The scope is then 1, and the types are 8 for a plain
  // fence but 0 for a plain store. Type words add up, so workgroup and image give 4 + 32.
  KContext C;
  struct {
    const char *Instruction;
    unsigned Scope, Types;
  } Cases[] = {
      {"fence acq_rel", 1, 8},
      {"fence syncscope(\"singlethread\") acq_rel", 0, 8},
      {"fence syncscope(\"memory_scope_workgroup memory_type_workgroup "
       "memory_type_image\") acq_rel",
       3, 4 + 32},
      {"%x = atomicrmw add i32* %p, i32 1 "
       "syncscope(\"memory_scope_cross_subgroup\") monotonic",
       5, 8},
      {"%x = cmpxchg i32* %p, i32 1, i32 2 "
       "syncscope(\"memory_type_output\") seq_cst acquire",
       1, 64},
      {"%x = load atomic i32, i32* %p syncscope(\"memory_scope_device\") "
       "acquire, align 4",
       2, 0},
      {"store i32 0, i32* %p", 1, 0},
      {"fence syncscope(\"agent memory_type_uniform\") acq_rel", 1, 1},
  };
  for (auto &Case : Cases) {
    SCOPED_TRACE(Case.Instruction);
    auto M = parse(C, "define void @f(i32* %p) {\n" +
                          std::string(Case.Instruction) + "\nret void }");
    // The instruction under test comes first in the body.
    const Instruction &I = *inst_begin(*M->getFunction("f"));
    EXPECT_EQ(KGPU::getSynchScope(I), Case.Scope);
    EXPECT_EQ(KGPU::getMemoryTypes(I), Case.Types);
  }
}

TEST(AtomicScope, BuiltAsItIsRead) {
  KContext C;
  Module M("m", C);
  auto *F = Function::Create(FunctionType::get(Type::getVoidTy(C), false),
                             Function::ExternalLinkage, "f", M);
  IRBuilder<> B(BasicBlock::Create(C, "", F));
  // The masks cover a single bit, two bits and all seven.
  for (unsigned Scope = 0; Scope != NUM_MEM_SCOPE; ++Scope)
    for (unsigned Types : {1u, 2u + 64u, 127u}) {
      auto *Fence = B.CreateFence(
          AtomicOrdering::Release,
          KGPU::getSyncScopeID(C, SynchronizationScope(Scope), Types));
      EXPECT_EQ(KGPU::getSynchScope(*Fence), Scope);
      EXPECT_EQ(KGPU::getMemoryTypes(*Fence), Types);
    }
}
