//===- build-library.cpp - Compile the library of built-in functions ------===//
//
//   build-library OUTPUT FILE.cl...
//
// Runs when the compiler itself is built. Each library function becomes a
// separate module, so that a program only parses those that it calls. The
// output contains bitcode for 32-bit and 64-bit programs, once if both are
// equal.
//
//===----------------------------------------------------------------------===//

#include "Builtins/BuiltinCall.h"
#include "Builtins/BuiltinLowering.h"
#include "Chip/TargetFeatures.h"
#include "Chip/TargetTriple.h"
#include "FrontEnd/FrontEnd.h"
#include "IR/Intrinsics/IRVerifier.h"
#include "IR/KContext.h"
#include "Transforms/OpenCL/OpenCLPasses.h"
#include "llvm/Bitcode/BitcodeWriter.h"
#include "llvm/IR/LegacyPassManager.h"
#include "llvm/IR/Module.h"
#include "llvm/Passes/PassBuilder.h"
#include "llvm/Support/FileSystem.h"
#include "llvm/Support/MemoryBuffer.h"
#include "llvm/Support/Path.h"
#include "llvm/Support/raw_ostream.h"
#include "llvm/Transforms/IPO/GlobalDCE.h"
#include "llvm/Transforms/IPO/StripDeadPrototypes.h"
#include "llvm/Transforms/Utils/Cloning.h"
#include <map>

using namespace llvm;

/// The library doesn't depend on the chip. This one supports 32-bit and 64-bit
/// programs.
static constexpr unsigned Chip = 0x44021400;

/// The bitcode of each function, for 32-bit and 64-bit programs.
using Modules = std::map<std::string, std::array<SmallVector<char, 0>, 2>>;

static void optimize(Module &M) {
  PipelineTuningOptions Tuning;
  Tuning.LoopVectorization = Tuning.SLPVectorization = false;
  Tuning.LoopUnrolling = Tuning.LoopInterleaving = false;
  PassBuilder Builder(nullptr, Tuning);
  LoopAnalysisManager Loops;
  FunctionAnalysisManager Functions;
  CGSCCAnalysisManager CallGraph;
  ModuleAnalysisManager Modules;
  // The functions of the C library have no special meaning in OpenCL C.
  TargetLibraryInfoImpl Names(Triple(M.getTargetTriple()));
  Names.disableAllFunctions();
  Functions.registerPass([&] { return TargetLibraryAnalysis(Names); });
  Builder.registerModuleAnalyses(Modules);
  Builder.registerCGSCCAnalyses(CallGraph);
  Builder.registerFunctionAnalyses(Functions);
  Builder.registerLoopAnalyses(Loops);
  Builder.crossRegisterProxies(Loops, Functions, CallGraph, Modules);
  Builder.buildPerModuleDefaultPipeline(OptimizationLevel::O2).run(M, Modules);
}

/// Removes names, and properties that depend on the program.
static void neutralize(Module &M) {
  M.setTargetTriple("");
  M.setDataLayout("");
  M.setModuleIdentifier("");
  M.setSourceFileName("");
  for (NamedMDNode &Node : make_early_inc_range(M.named_metadata()))
    Node.eraseFromParent();
  for (Function &F : M) {
    F.setDSOLocal(false);
    for (StringRef Attribute :
         {"frame-pointer", "min-legal-vector-width", "no-trapping-math",
          "stack-protector-buffer-size"})
      F.removeFnAttr(Attribute);
    for (Argument &A : F.args())
      A.setName("");
    for (BasicBlock &Block : F) {
      Block.setName("");
      for (Instruction &I : Block) {
        I.setName("");
        I.dropUnknownNonDebugMetadata(LLVMContext::MD_loop);
      }
    }
  }
}

static SmallVector<char, 0> write(const Module &M) {
  SmallVector<char, 0> Bytes;
  BitcodeWriter Writer(Bytes);
  Writer.writeModule(M);
  Writer.writeStrtab();
  return Bytes;
}

/// Returns a module with \p F, and the constants and static functions that it
/// uses.
static std::unique_ptr<Module> extract(const Function &F) {
  ValueToValueMapTy Values;
  auto Result =
      CloneModule(*F.getParent(), Values, [&](const GlobalValue *Value) {
        return Value == &F || Value->hasLocalLinkage();
      });
  ModuleAnalysisManager Analyses;
  GlobalDCEPass().run(*Result, Analyses);
  StripDeadPrototypesPass().run(*Result, Analyses);
  return Result;
}

/// Whether calls are lowered to \p F. For functions with vectors, that needs
/// the mark "whole"; else the scalar function is called for each element.
static bool isCallable(const Function &F) {
  const clang::BuiltinFunction *Known = clang::findBuiltinFunction(F.getName());
  const auto IsVector = [](const Type *T) { return T->isVectorTy(); };
  return !Known || Known->Whole ||
         KGPU::findBuiltinEmitter(Known->getFamilyName()) ||
         !(IsVector(F.getReturnType()) ||
           any_of(F.getFunctionType()->params(), IsVector));
}

static bool compile(StringRef File, bool Is64Bit, Modules &Result) {
  auto Source = MemoryBuffer::getFile(File);
  if (!Source) {
    errs() << File << ": " << Source.getError().message() << '\n';
    return false;
  }
  clang::FrontEndOptions Options;
  Options.Triple = GetNormalizedTripleStr(Chip, Is64Bit);
  Options.LanguageVersion = 200;
  Options.WarningsAsErrors = true;
  Options.IncludeFolders.push_back(sys::path::parent_path(File).str());
  KContext Context;
  clang::FrontEnd FrontEnd(Options, Context, errs());
  auto M = FrontEnd.compile({(*Source)->getBuffer(), File});
  if (!M)
    return false;
  for (Function &F : *M)
    if (F.hasLocalLinkage())
      F.addFnAttr(Attribute::AlwaysInline);
  KGPU::lowerBuiltins(*M, {});
  optimize(*M);
  // Programs link the library after this pass has run on them.
  legacy::PassManager Passes;
  Passes.add(createReplaceFDIVPass());
  Passes.run(*M);
  if (KGPU::verifyModule(*M, &errs()))
    return false;
  neutralize(*M);
  for (const Function &F : *M) {
    if (!F.hasExternalLinkage() || F.isDeclaration())
      continue;
    if (!isCallable(F)) {
      errs() << File << ": " << F.getName()
             << " takes vectors: mark it as whole in tables/builtins.txt\n";
      return false;
    }
    Result[F.getName().str()][Is64Bit] = write(*extract(F));
  }
  return true;
}

static void print(const Modules &Modules, raw_ostream &Stream) {
  SmallVector<char, 0> Blob;
  const auto Append = [&](ArrayRef<char> Bytes) {
    Blob.append(Bytes.begin(), Bytes.end());
    return Blob.size() - Bytes.size();
  };
  Stream << "static constexpr Entry Entries[] = {\n";
  for (const auto &[Name, Forms] : Modules) {
    const size_t First = Append(Forms[0]);
    const size_t Second = Forms[0] == Forms[1] ? First : Append(Forms[1]);
    Stream << "{\"" << Name << "\", {{" << First << ", " << Forms[0].size()
           << "}, {" << Second << ", " << Forms[1].size() << "}}},\n";
  }
  Stream << "};\nalignas(8) static constexpr uint64_t Blob[] = {\n";
  Blob.resize(alignTo<8>(Blob.size()));
  for (size_t I = 0; I != Blob.size(); I += 8)
    Stream << support::endian::read64le(&Blob[I]) << "u,\n";
  Stream << "};\n";
}

int main(int argc, char **argv) {
  if (!initializeTargetFeaturesOnce(Chip))
    return 1;
  Modules Modules;
  for (const char *File : makeArrayRef(argv, argc).drop_front(2))
    if (!compile(File, false, Modules) || !compile(File, true, Modules))
      return 1;
  std::error_code Error;
  raw_fd_ostream Stream(argv[1], Error);
  print(Modules, Stream);
  return Error || Stream.has_error();
}
