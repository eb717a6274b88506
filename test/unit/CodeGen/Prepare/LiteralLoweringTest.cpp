//===- LiteralLoweringTest.cpp - Allocation of constant registers ---------===//

#include "CodeGen/Prepare/Constants/LiteralLowering.h"
#include "../Target/TargetFixture.h"
#include "Chip/TargetFeatures.h"
#include "CodeGen/Prepare/PreparePasses.h"
#include "IR/AddressSpaces.h"
#include "IR/Metadata/SymbolAllocInfo.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/LegacyPassManager.h"
#include "llvm/IR/Verifier.h"
#include "llvm/Pass.h"

using namespace llvm;
using namespace llvm::KGPU;

namespace {
struct LiteralLoweringTest : TargetFixture {
  std::unique_ptr<Module> Parsed;

  void SetUp() override { initializeTargetFeaturesOnce(0x44021400); }

  void run(const Twine &Text) {
    Parsed = parseModule(Text);
    ASSERT_TRUE(Parsed);
    TM->CompileOpts.Program = ProgramKind(*Parsed);
    for (Pass *P :
         {static_cast<Pass *>(createKGPULiteralLoweringPass(TM.get())),
          static_cast<Pass *>(createLiteralOperandsPass(*TM))}) {
      legacy::PassManager Passes;
      Passes.add(P);
      Passes.run(*Parsed);
    }
    EXPECT_FALSE(verifyModule(*Parsed, &errs()));
  }

  /// Describes where table \p Name is: "address space: count, first register,
  /// bits of an element". The bits are 0 if only the address is in registers.
  std::string getLocation(StringRef Name) {
    const GlobalVariable *G = Parsed->getNamedGlobal(Name);
    for (auto I = TM->Records.getPromotedConstantsBegin(),
              E = TM->Records.getPromotedConstantsEnd();
         I != E; ++I)
      if (I->first == G)
        return (Twine(G->getAddressSpace()) + ": " + Twine(I->second.Count) +
                " " + Twine(I->second.First) + " " +
                Twine(I->second.ElementBits))
            .str();
    return "";
  }
};
} // namespace

// The fixture compiles for 64-bit pointers: an address occupies two registers.
TEST_F(LiteralLoweringTest, PromotesTablesIfAllUsesAreLoads) {
  run(R"(
    @words = internal addrspace(2) constant [4 x <2 x float>] zeroinitializer
    @halves = internal addrspace(2) constant [5 x i16] zeroinitializer
    @bytes = internal addrspace(2) constant [4 x i8] zeroinitializer
    @large = internal addrspace(2) constant [2000 x i32] zeroinitializer
    @leaked = internal addrspace(2) constant [4 x i32] zeroinitializer
    @mixed = internal addrspace(2) constant [4 x i32] zeroinitializer
    @met = internal addrspace(2) constant [4 x i32] zeroinitializer
    @written = internal addrspace(1) global i32 1
    @read = internal addrspace(1) global i32 1
    @unused = internal addrspace(2) constant i32 1

    define void @k(i32 %i, i1 %c, i32 addrspace(2)* addrspace(1)* %p) {
      %w = getelementptr [4 x <2 x float>], [4 x <2 x float>] addrspace(2)* @words, i32 0, i32 %i
      %w1 = call float @llvm.kgpu.fload.component.f32.p2v2f32(<2 x float> addrspace(2)* %w, i32 1, i32 4, i32 0)
      %h = load i16, i16 addrspace(2)* getelementptr ([5 x i16], [5 x i16] addrspace(2)* @halves, i32 0, i32 3)
      %b = load i8, i8 addrspace(2)* getelementptr ([4 x i8], [4 x i8] addrspace(2)* @bytes, i32 0, i32 3)
      %l = load i32, i32 addrspace(2)* getelementptr ([2000 x i32], [2000 x i32] addrspace(2)* @large, i32 0, i32 3)
      store i32 addrspace(2)* getelementptr ([4 x i32], [4 x i32] addrspace(2)* @leaked, i32 0, i32 0), i32 addrspace(2)* addrspace(1)* %p
      %m = load i16, i16 addrspace(2)* bitcast ([4 x i32] addrspace(2)* @mixed to i16 addrspace(2)*)
      %met = getelementptr [4 x i32], [4 x i32] addrspace(2)* @met, i32 0, i32 %i
      %either = select i1 %c, i32 addrspace(2)* %met, i32 addrspace(2)* getelementptr ([4 x i32], [4 x i32] addrspace(2)* @leaked, i32 0, i32 0)
      %e = load i32, i32 addrspace(2)* %either
      %r = load i32, i32 addrspace(1)* @read
      store i32 %r, i32 addrspace(1)* @written
      ret void
    }
    declare float @llvm.kgpu.fload.component.f32.p2v2f32(<2 x float> addrspace(2)*, i32, i32, i32)
    !opencl.kernels = !{!0}
    !0 = !{void (i32, i1, i32 addrspace(2)* addrspace(1)*)* @k})");

  // Four registers are reserved for the address of each of the nine tables in
  // use, even if it isn't needed.
  EXPECT_EQ(TM->Constants.getFirstArgument(), 80u + 4 * 9);
  // The arguments end at 123.
  EXPECT_EQ(getLocation("words"), "6: 8 124 32");
  EXPECT_EQ(getLocation("halves"), "6: 5 264 16");
  EXPECT_EQ(getLocation("read"), "6: 1 135 32");
  EXPECT_EQ(getLocation("bytes"), "2: 2 80 0");
  EXPECT_EQ(getLocation("large"), "2: 2 84 0");
  EXPECT_EQ(getLocation("leaked"), "2: 2 88 0");
  EXPECT_EQ(getLocation("mixed"), "2: 2 92 0");
  EXPECT_EQ(getLocation("met"), "2: 2 96 0");
  EXPECT_EQ(getLocation("written"), "1: 2 100 0");
  EXPECT_EQ(getLocation("unused"), "");
}

// Kernels use the same registers after their arguments.
TEST_F(LiteralLoweringTest, PromotesDataBehindArguments) {
  run(R"(
    define i32 @a(i32 addrspace(2)* %p, i32 addrspace(2)* %q, i32 %i) {
      %x = getelementptr i32, i32 addrspace(2)* %p, i32 %i
      %v = load i32, i32 addrspace(2)* %x
      %w = load i32, i32 addrspace(2)* %q
      %r = add i32 %v, %w
      ret i32 %r
    }
    define i32 @b(i32 addrspace(2)* %p) {
      %v = load i32, i32 addrspace(2)* %p
      ret i32 %v
    }
    !opencl.kernels = !{!0, !1}
    !0 = !{i32 (i32 addrspace(2)*, i32 addrspace(2)*, i32)* @a}
    !1 = !{i32 (i32 addrspace(2)*)* @b}
    !max_constant_size = !{!2, !3}
    !2 = !{i32 (i32 addrspace(2)*, i32 addrspace(2)*, i32)* @a, !4}
    !3 = !{i32 (i32 addrspace(2)*)* @b, !5}
    !4 = !{i32 0, i32 2400, i32 1, i32 2000}
    !5 = !{i32 0, i32 2000})");
  const auto getBase = [this](unsigned Serial) {
    ArgVal Record;
    EXPECT_TRUE(TM->Globals.getEntryFromConstArgMap(Serial, Record));
    return Record.Promoted ? int(Record.ConstantBase) : -1;
  };
  EXPECT_EQ(getBase(0), 96);
  EXPECT_EQ(getBase(1), -1) << "does not fit after the first";
  EXPECT_EQ(getBase(3), 96);
  const auto &Load = cast<LoadInst>(
      *Parsed->getFunction("b")->getEntryBlock().getFirstNonPHI());
  EXPECT_EQ(Load.getPointerAddressSpace(), CONSTANT_FILE_ADDR_SPACE);
  EXPECT_TRUE(Load.getMetadata("promote.to.buffer"));
}

// After the arguments, which end at 89. Two halves occupy one component.
TEST_F(LiteralLoweringTest, PromotesLiteralsThatAreNoImmediates) {
  run(R"(
    define float @k(float %x, half %h, i32 %i, i32 addrspace(1)* %p) {
      %a = fmul float %x, 3.0
      %b = fadd float %a, 2.0
      %c = call float @llvm.kgpu.mad.f32(float %b, float %x, float 1.0)
      %d = fmul half %h, 3.0
      %e = fadd half %d, 7.0
      %f = fpext half %e to float
      %g = fadd float %c, %f
      %j = and i32 %i, -2
      %k = icmp slt i32 %j, 1000
      %l = select i1 %k, float %g, float 3.0
      store i32 100000, i32 addrspace(1)* %p
      ret float %l
    }
    declare float @llvm.kgpu.mad.f32(float, float, float)
    !opencl.kernels = !{!0}
    !0 = !{float (float, half, i32, i32 addrspace(1)*)* @k})");
  std::string Found;
  const NamedMDNode *Symbols = Parsed->getNamedMetadata("kgpu.symbols.const");
  ASSERT_TRUE(Symbols);
  for (const MDNode *Node : Symbols->operands()) {
    KGPUSymbolAllocInfo Symbol;
    KGPUSymbolAllocInfo::getSymbolMetadata(Node, Symbol);
    raw_string_ostream(Found)
        << *Symbol.Var->getInitializer() << " at " << Symbol.getIndex() << "; ";
  }
  EXPECT_EQ(Found,
            "float 3.000000e+00 at 92; float 1.000000e+00 at 93; "
            "half 0xH4200 at 188; half 0xH4700 at 189; i32 1000 at 95; ");
}

// There are more literals than constant registers: the others remain constants.
TEST_F(LiteralLoweringTest, KeepsLiteralsIfAllRegistersAreUsed) {
  std::string Text = "define half @k(float %x0, half %h) {\n";
  raw_string_ostream OS(Text);
  constexpr unsigned Count = 5000;
  for (unsigned I = 0; I != Count; ++I)
    OS << "%x" << I + 1 << " = fadd float %x" << I << ", " << I + 1000
       << ".0\n";
  OS << R"(
      %a = fadd half %h, 3.0
      %b = fadd half %a, 7.0
      %c = fptrunc float %x5000 to half
      %d = fadd half %b, %c
      ret half %d
    }
    !opencl.kernels = !{!0}
    !0 = !{half (float, half)* @k})";
  run(OS.str());
  const NamedMDNode *Symbols = Parsed->getNamedMetadata("kgpu.symbols.const");
  ASSERT_TRUE(Symbols);
  EXPECT_LT(Symbols->getNumOperands(), Count);
  for (const MDNode *Node : Symbols->operands())
    EXPECT_TRUE(mdconst::extract<GlobalVariable>(Node->getOperand(0))
                    ->getValueType()
                    ->isFloatTy());
}
