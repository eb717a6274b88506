//===- CatalogueTest.cpp - LLVM's passes preserve all intrinsics ----------===//
//
// LLVM's passes only know the attributes of GPU intrinsics. Calls each one with
// scalars and vectors, in separate functions, and runs the module through IR
// text, bitcode and the O2 pipeline.
//
//===----------------------------------------------------------------------===//

#include "IR/Intrinsics/IRVerifier.h"
#include "IR/Intrinsics/IntrinsicCatalogue.h"
#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "Parse.h"
#include "llvm/Bitcode/BitcodeReader.h"
#include "llvm/Bitcode/BitcodeWriter.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/LegacyPassManager.h"
#include "llvm/Transforms/IPO.h"
#include "llvm/Transforms/IPO/PassManagerBuilder.h"

using namespace llvm;
using namespace llvm::KGPU;

static constexpr unsigned FirstId = Intrinsic::last_stock_intrinsic + 1;

static SmallVector<Type *, 4> getOverloads(LLVMContext &C, unsigned Id,
                                           bool Vectors) {
  SmallVector<Type *, 4> Types;
  for (const TypeEntry &E : getIntrinsicRecord(Id).types()) {
    Type *Scalar = E.Kind == AnyFloat || E.Kind == AnyVector
                       ? Type::getFloatTy(C)
                       : Type::getInt32Ty(C);
    if (E.Kind == AnyPointer)
      Types.push_back(Scalar->getPointerTo(Vectors ? 1 : 3));
    else if (E.isSlot())
      Types.push_back(Vectors || E.Kind == AnyVector
                          ? FixedVectorType::get(Scalar, 4)
                          : Scalar);
  }
  return Types;
}

namespace {
/// A function that branches on its first parameter, and passes the other ones
/// to an intrinsic.
class Caller {
public:
  Caller(Module &M, Function *Callee, const Twine &Name) : Callee(Callee) {
    LLVMContext &C = M.getContext();
    SmallVector<Type *, 8> Parameters = {Type::getInt1Ty(C)};
    for (Type *T : Callee->getFunctionType()->params())
      Parameters.push_back(T->isMetadataTy() ? Type::getInt32Ty(C) : T);
    F = Function::Create(
        FunctionType::get(Type::getVoidTy(C), Parameters, false),
        Function::ExternalLinkage, Name, M);
    for (BasicBlock *&Block : Blocks)
      Block = BasicBlock::Create(C, "", F);
    BranchInst::Create(Blocks[1], Blocks[2], F->getArg(0), Blocks[0]);
    BranchInst::Create(Blocks[3], Blocks[1]);
    BranchInst::Create(Blocks[3], Blocks[2]);
    ReturnInst::Create(C, Blocks[3]);
  }

  /// Blocks: 0 is the entry, 1 and 2 are the sides of the branch, 3 is the
  /// join.
  CallInst *call(unsigned Block) {
    SmallVector<Value *, 8> Arguments;
    for (Argument &A : drop_begin(F->args()))
      Arguments.push_back(&A);
    if (Callee->getFunctionType()->getNumParams() &&
        Callee->getArg(0)->getType()->isMetadataTy())
      Arguments[0] = MetadataAsValue::get(F->getContext(),
                                          MDNode::get(F->getContext(), {}));
    return CallInst::Create(Callee, Arguments, "",
                            Blocks[Block]->getTerminator());
  }

  /// Stores a result to a separate global, so that the uses can't be merged.
  void use(CallInst *Call, unsigned Block) {
    if (!Call->getType()->isVoidTy())
      new StoreInst(Call,
                    new GlobalVariable(*F->getParent(), Call->getType(), false,
                                       GlobalValue::ExternalLinkage, nullptr,
                                       "result"),
                    Blocks[Block]->getTerminator());
  }

private:
  Function *Callee, *F;
  BasicBlock *Blocks[4];
};
} // namespace

static std::string print(const Module &M) {
  std::string Text;
  raw_string_ostream(Text) << M;
  return Text;
}

static void runO2(Module &M) {
  legacy::PassManager Passes;
  PassManagerBuilder Builder;
  Builder.OptLevel = 2;
  Builder.Inliner = createFunctionInliningPass(2, 0, false);
  Builder.populateModulePassManager(Passes);
  Passes.run(M);
}

static unsigned countCalls(const BasicBlock &Block) {
  return count_if(Block,
                  [](const Instruction &I) { return KGPU::getIntrinsicID(I); });
}

static unsigned countCalls(const Function &F) {
  unsigned Calls = 0;
  for (const BasicBlock &Block : F)
    Calls += countCalls(Block);
  return Calls;
}

static bool hasEffect(unsigned Id) {
  MemoryEffect Memory = getIntrinsicRecord(Id).Memory;
  return Memory == MemoryEffect::Arguments || Memory == MemoryEffect::Write ||
         Memory == MemoryEffect::Any;
}

TEST(Catalogue, TextBitcodeAndPipeline) {
  KContext C, Other;
  Module M("m", C);
  for (unsigned Id = FirstId; Id != Intrinsic::num_all_intrinsics; ++Id)
    for (bool Vectors : {false, true}) {
      Function *Callee =
          KGPU::getDeclaration(&M, Id, getOverloads(C, Id, Vectors));
      EXPECT_EQ(KGPU::getIntrinsicID(*Callee), Id);
      std::string Name =
          getBaseName(Id) + std::string(Vectors ? " vectors" : " scalars");
      // The same call before a branch and on both sides of it.
      Caller Thrice(M, Callee, "thrice" + Name);
      for (unsigned Block : {0, 1, 2})
        Thrice.use(Thrice.call(Block), Block);
      // A call whose result is only used on one side.
      Caller Early(M, Callee, "early" + Name);
      Early.use(Early.call(0), 1);
    }
  ASSERT_FALSE(KGPU::verifyModule(M, &errs()));

  std::string Text = print(M);
  EXPECT_FALSE(KGPU::verifyModule(*parse(Other, Text), &errs()));
  SmallString<0> Bitcode;
  raw_svector_ostream Stream(Bitcode);
  WriteBitcodeToFile(M, Stream);
  auto FromBitcode =
      cantFail(parseBitcodeFile(MemoryBufferRef(Bitcode, "m"), Other));
  EXPECT_FALSE(KGPU::verifyModule(*FromBitcode, &errs()));
  EXPECT_TRUE(print(*FromBitcode) == Text);

  runO2(M);
  ASSERT_FALSE(KGPU::verifyModule(M, &errs()));
  for (unsigned Id = FirstId; Id != Intrinsic::num_all_intrinsics; ++Id)
    for (const char *Types : {" scalars", " vectors"}) {
      std::string Name = getBaseName(Id) + std::string(Types);
      SCOPED_TRACE(Name);
      bool IsConvergent = getIntrinsicRecord(Id).Facts & Convergent;
      const Function &Thrice = *M.getFunction("thrice" + Name);
      const Function &Early = *M.getFunction("early" + Name);
      // At a divergent branch, only calls without side effects may be merged
      // with a previous one, and none may sink to a side.
      if (hasEffect(Id))
        EXPECT_GE(countCalls(Thrice), IsConvergent ? 3u : 2u);
      if (hasEffect(Id) || IsConvergent)
        EXPECT_EQ(countCalls(Early.getEntryBlock()), 1u);
      if (getIntrinsicRecord(Id).NumResults) {
        EXPECT_GE(countCalls(Thrice), 1u);
        EXPECT_EQ(countCalls(Early), 1u);
      }
    }
}
