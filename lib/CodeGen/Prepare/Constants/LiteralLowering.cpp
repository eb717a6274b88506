//===- LiteralLowering.cpp - Allocate constant registers for data ---------===//

#include "CodeGen/Prepare/Constants/LiteralLowering.h"
#include "Chip/TargetFeatures.h"
#include "CodeGen/Prepare/Constants/BufferTables.h"
#include "CodeGen/Prepare/Constants/ConstantOperands.h"
#include "CodeGen/Prepare/Constants/RegisterReads.h"
#include "CodeGen/Prepare/Constants/RowCopyLoops.h"
#include "CodeGen/Prepare/Constants/StackTables.h"
#include "CodeGen/Prepare/Constants/TableMerging.h"
#include "CodeGen/Target/ConstantBudget.h"
#include "IR/AddressSpaces.h"
#include "IR/Metadata/Marks.h"
#include "IR/Metadata/SymbolAllocInfo.h"
#include "Passes.h"
#include "Support/Recovery.h"
#include "llvm/ADT/Statistic.h"
#include "llvm/IR/Module.h"
#include "llvm/Pass.h"
#include "llvm/Support/CommandLine.h"

using namespace llvm;
using namespace llvm::KGPU;

#define DEBUG_TYPE "literal-lowering"
STATISTIC(NumArgsPromoted, "Number of kernel args promoted to constant ram");
STATISTIC(NumArgsLeft, "Number of kernel args NOT promoted to constant ram");

static cl::opt<bool>
    DisableLiteralLowering("no-ll", cl::Hidden,
                           cl::desc("disable literal lowering"));

bool KGPU::isLiteralLoweringDisabled() { return DisableLiteralLowering; }

/// The alignment of each area of the constant file, in components.
static constexpr unsigned AreaAlignment = 4;

namespace {

/// Allocates the constant file in this order: registers that the runtime
/// reserves, addresses of tables, arguments of kernels and the data that they
/// point to, results of the preamble, tables.
class DataPlacement {
public:
  DataPlacement(Module &M, KGPUTargetMachine &TM)
      : M(M), TM(TM), File(TM.Constants) {}
  void layOut();

private:
  void placeArguments();
  unsigned promoteArguments(ArrayRef<ArgVal> Candidates, unsigned Start,
                            unsigned Budget);
  void placePreambleConstants();
  void placeGlobal(GlobalVariable &G);
  bool fitsIntoFile(const GlobalVariable &G);
  bool promoteGlobal(GlobalVariable &G);
  void placeInMemory(GlobalVariable &G);
  GlobalVariable *declareInFile(Type *Ty, Constant *Initializer);

  Module &M;
  KGPUTargetMachine &TM;
  SmallPtrSet<const GlobalVariable *, 8> PreambleConstants;
  ConstantFile &File;
  unsigned NextAddress = 0; ///< The register for the next address of a table.
  bool CanPromoteTables = false;
};

class KGPULiteralLoweringPass : public ModulePass {
public:
  static char ID;
  explicit KGPULiteralLoweringPass(KGPUTargetMachine *TM = nullptr)
      : ModulePass(ID), TM(TM) {}
  StringRef getPassName() const override {
    return "Lowering literals in Pavix BC instructions";
  }
  bool runOnModule(Module &M) override;

private:
  KGPUTargetMachine *TM;
};

} // namespace

char KGPULiteralLoweringPass::ID;
INITIALIZE_PASS(KGPULiteralLoweringPass, "KGPULiteralLowering",
                "Lowering literal operands in Pavix BC instructions", false,
                false)

ModulePass *llvm::createKGPULiteralLoweringPass(KGPUTargetMachine *TM) {
  return new KGPULiteralLoweringPass(TM);
}

bool KGPULiteralLoweringPass::runOnModule(Module &M) {
  TM = &KGPUTargetMachine::get(*this, TM);
  for (Function &F : M)
    legalizeConstantOperands(F);
  DataPlacement(M, *TM).layOut();
  if (M.getNamedMetadata(Mark::WritesConstants))
    for (Function &F : M)
      copyRowsInMemory(F, TM->CompileOpts.BindlessMode != ~0u);
  return true;
}

/// The number of components for the results of the preamble.
static unsigned countPreambleConstants(const Module &M) {
  unsigned Count = 0;
  if (const NamedMDNode *Constants = M.getNamedMetadata("kgpu.preamble.const"))
    for (const MDNode *Record : Constants->operands()) {
      KGPUSymbolAllocInfo Symbol;
      KGPUSymbolAllocInfo::getSymbolMetadata(Record, Symbol);
      Count += Symbol.NumComponents;
    }
  return alignTo(Count, AreaAlignment);
}

void DataPlacement::placeArguments() {
  SmallVector<ArgVal, 32> Candidates;
  const ConstantMemLayout Layout = getCLMinConstantMemBudget(
      TM, M, /*ReserveForBuffers=*/false, &Candidates);
  NextAddress = Layout.AggregateStart;
  const unsigned Budget = getDefaultConstantMemBudget(TM, M);
  // Keeps registers for the results of the preamble, which exists already.
  File = ConstantFile(promoteArguments(Candidates, Layout.ArgumentEnd,
                                       Budget - countPreambleConstants(M)),
                      Budget);
  File.setFirstArgument(Layout.ArgumentStart);
}

void DataPlacement::layOut() {
  if (M.empty())
    return;
  if (TM.CompileOpts.Program.isKernel())
    placeArguments();
  else
    getConstantFile(TM, M);
  placePreambleConstants();
  // The driver of a shader writes whole blocks, which must not contain other
  // data.
  if (!TM.CompileOpts.Program.isKernel())
    File.take(0, ConstantUse::Data, getTargetFeatureValue(KV_CONST_GRANULE));
  // With this flag, the driver fills no constant registers: only the preamble
  // can.
  CanPromoteTables =
      !DisableLiteralLowering && !TM.CompileOpts.LiteralLoweringFlag &&
      getTargetFeatureValue(KV_CONST_MEMORY_SIZE) > 4 * File.getEnd();
  if (!TM.CompileOpts.Program.isKernel())
    mergeTables(M);
  for (GlobalVariable &G : make_early_inc_range(M.globals()))
    placeGlobal(G);
}

/// Declares a global variable for data in constant registers.
GlobalVariable *DataPlacement::declareInFile(Type *Ty, Constant *Initializer) {
  return new GlobalVariable(
      M, Ty, /*isConstant=*/true,
      Initializer ? GlobalValue::InternalLinkage : GlobalValue::ExternalLinkage,
      Initializer, "", nullptr, GlobalValue::NotThreadLocal,
      CONSTANT_FILE_ADDR_SPACE);
}

//===----------------------------------------------------------------------===//
// Arguments and preamble constants
//===----------------------------------------------------------------------===//

/// Promotes the data that arguments point to. All kernels share the registers
/// for it, from \p Start on. If kernels call functions, the data of all kernels
/// together has to fit into \p Budget. Returns the end of these registers.
unsigned DataPlacement::promoteArguments(ArrayRef<ArgVal> Candidates,
                                         unsigned Start, unsigned Budget) {
  const unsigned Granule = getTargetFeatureValue(KV_CONST_GRANULE);
  const unsigned First = alignTo(Start, Granule);
  const bool SharesBudget = TM.HasCalls;
  unsigned Next = First, End = Start, Kernel = 0;
  int Free = int(Budget) - int(First);
  for (ArgVal Record : Candidates) {
    const int Size = alignTo(Record.NumWords, Granule);
    if (Record.KernelOrdinal != Kernel) {
      Kernel = Record.KernelOrdinal;
      Next = First;
      if (!SharesBudget)
        Free = int(Budget) - int(First);
    }
    auto &Arg = const_cast<Argument &>(*Record.Arg);
    Type *Pointee = Arg.getType()->getNonOpaquePointerElementType();
    const unsigned ScalarBits =
        Pointee->isStructTy() ? 32 : Pointee->getScalarSizeInBits();
    RegisterReads Reads;
    if (DisableLiteralLowering || Free < Size ||
        !Reads.collect(Arg, ScalarBits, Record.NumWords / AreaAlignment)) {
      ++NumArgsLeft;
      continue;
    }
    Reads.redirect(
        *declareInFile(Pointee, nullptr),
        {Record.Serial, Record.NumWords, ConstantFileLocation::Argument});
    Record.Promoted = true;
    Record.ConstantBase = Next;
    TM.Globals.addEntryToConstArgMap(Record.Serial, Record);
    Next += Size;
    Free -= Size;
    End = std::max(End, Next);
    ++NumArgsPromoted;
  }
  return End;
}

/// Allocates registers for the results of the preamble, in a separate area.
void DataPlacement::placePreambleConstants() {
  File.take(0, ConstantUse::Data, AreaAlignment);
  NamedMDNode *Constants = M.getNamedMetadata("kgpu.preamble.const");
  if (!Constants || !Constants->getNumOperands())
    return;
  // Pairs come first, since they have to start at an even register, as 64-bit
  // arguments do.
  for (const bool IsPair : {true, false})
    for (unsigned I = 0; I != Constants->getNumOperands(); ++I) {
      KGPUSymbolAllocInfo Symbol;
      KGPUSymbolAllocInfo::getSymbolMetadata(Constants->getOperand(I), Symbol);
      if ((Symbol.Var->getAlignment() == 8) != IsPair)
        continue;
      const Optional<unsigned> First =
          File.take(Symbol.NumComponents, ConstantUse::Data);
      KCLC_ASSERT(First && "no constant registers for results of the preamble");
      Symbol.placeAt(*First);
      Constants->setOperand(I, Symbol.convertToMetadata(M.getContext()));
      PreambleConstants.insert(Symbol.Var);
    }
  File.take(0, ConstantUse::Data, getTargetFeatureValue(KV_CONST_GRANULE));
}

//===----------------------------------------------------------------------===//
// Tables
//===----------------------------------------------------------------------===//

/// The size of the scalars in \p Ty in bits; 0 if constant registers can't hold
/// them.
static unsigned getScalarBits(Type *Ty) {
  if (Ty->isStructTy()) {
    const bool HasWords =
        Ty->getStructNumElements() && all_of(Ty->subtypes(), [](Type *Part) {
          return getScalarBits(Part) == 32;
        });
    return HasWords ? 32 : 0;
  }
  while (Ty->isArrayTy() || Ty->isVectorTy())
    Ty = Ty->getContainedType(0);
  const unsigned Bits = Ty->getPrimitiveSizeInBits();
  return Bits == 16 || Bits == 32 ? Bits : 0;
}

/// Whether \p C contains an address. The runtime only relocates addresses in
/// memory.
static bool containsAddress(const Constant &C) {
  return isa<GlobalValue, ConstantExpr>(C) ||
         any_of(C.operands(), [](const Use &Part) {
           return containsAddress(*cast<Constant>(Part));
         });
}

/// Whether constant registers support the type of \p G, and enough of them are
/// free.
bool DataPlacement::fitsIntoFile(const GlobalVariable &G) {
  const unsigned Bits = getScalarBits(G.getValueType());
  // Shaders have no half constant registers, but can only read full ones as
  // halves.
  if (!Bits || !G.hasInitializer() || containsAddress(*G.getInitializer()) ||
      (Bits == 16 && !TM.CompileOpts.Program.isKernel()))
    return false;
  const unsigned Size =
      divideCeil(M.getDataLayout().getTypeAllocSize(G.getValueType()), 4);
  return CanPromoteTables &&
         File.getRoom(ConstantUse::Table) > Size + AreaAlignment;
}

bool DataPlacement::promoteGlobal(GlobalVariable &G) {
  Type *Ty = G.getValueType();
  const unsigned Bits = getScalarBits(Ty);
  RegisterReads Reads;
  if (!fitsIntoFile(G) || !Reads.collect(G, Bits))
    return false;
  const unsigned Count = M.getDataLayout().getTypeAllocSize(Ty) / (Bits / 8);
  const unsigned Size = Bits == 32 ? Count : (Count + 1) / 2;

  GlobaVal Record;
  Record.Count = Count;
  Record.ElementBits = Bits;
  Record.First = *File.take(Size, ConstantUse::Table) * (32 / Bits);
  GlobalVariable *Data = declareInFile(Ty, G.getInitializer());
  Reads.redirect(*Data, {Record.First, Count, ConstantFileLocation::Scalar});
  Data->takeName(&G);
  G.eraseFromParent();
  TM.Records.addPromotedConstantsInfo(Data, Record);
  File.use(File.getEnd() - 1);
  return true;
}

/// Keeps \p G in memory, to which the runtime copies it, and allocates a
/// register for its address.
void DataPlacement::placeInMemory(GlobalVariable &G) {
  GlobaVal Record;
  Record.Count = TM.is64Bit() ? 2 : 1;
  Record.ByReference = true;
  Record.First = alignTo(NextAddress, AreaAlignment);
  NextAddress = Record.First + Record.Count;
  TM.Records.addPromotedConstantsInfo(&G, Record);
  File.use(NextAddress - 1);
}

/// Whether \p G is in global or constant memory or, in shaders, a table in
/// private memory.
static bool isData(const GlobalVariable &G, bool IsKernel) {
  switch (G.getAddressSpace()) {
  case GLOBAL_ADDR_SPACE:
  case CONSTANT_ADDR_SPACE:
    return true;
  case PRIVATE_ADDR_SPACE:
    return !IsKernel && isTable(G);
  default:
    return false;
  }
}

/// Promotes \p G to constant registers if possible. Otherwise \p G remains in
/// memory or, in shaders, moves to a constant buffer or the stack.
void DataPlacement::placeGlobal(GlobalVariable &G) {
  const bool IsKernel = TM.CompileOpts.Program.isKernel();
  G.removeDeadConstantUsers();
  if (G.use_empty() || PreambleConstants.count(&G) || !isData(G, IsKernel))
    return;
  if (!IsKernel && isTable(G)) {
    expandCopies(G, fitsIntoFile(G) || hasEmbeddedBuffer(M));
    G.removeDeadConstantUsers();
    if (removeDeadAddresses(G))
      return;
    if (separateFromVariables(G))
      return placeGlobal(G);
  }
  const bool StaysInMemory = IsKernel && G.hasMetadata(Mark::TableInMemory);
  if (!StaysInMemory && promoteGlobal(G))
    return;
  if (IsKernel)
    placeInMemory(G);
  else if (!moveToEmbeddedBuffer(G))
    copyToStack(G);
}
