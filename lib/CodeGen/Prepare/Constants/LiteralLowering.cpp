//===- LiteralLowering.cpp - Constant data into constant registers --------===//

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

static cl::opt<bool> DisableLiteralLowering(
    "no-ll", cl::Hidden,
    cl::desc("Leave literals in moves, and arguments and tables in memory"));

bool KGPU::isLiteralLoweringDisabled() { return DisableLiteralLowering; }

/// Components in which every area of the constant file begins.
static constexpr unsigned AreaAlignment = 4;

namespace {

/// Fills the constant file in this order: what the runtime keeps for itself,
/// addresses, arguments of kernels, data.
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
  GlobalVariable *moveIntoFile(Type *Ty, Constant *Initializer);

  Module &M;
  KGPUTargetMachine &TM;
  SmallPtrSet<const GlobalVariable *, 8> PreambleConstants;
  ConstantFile &File;
  unsigned NextAddress = 0; ///< Where the next global's address goes.
  bool TakesTables = false;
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

/// The components that results of the preamble take.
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
  // The preamble has counted on its registers already.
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
  // The driver of a shader copies whole blocks: they must not hold others.
  if (!TM.CompileOpts.Program.isKernel())
    File.take(0, ConstantUse::Data, getTargetFeatureValue(KV_CONST_GRANULE));
  // Nobody but the preamble fills constants where it has to fill literals, too.
  TakesTables = !DisableLiteralLowering &&
                !TM.CompileOpts.LiteralLoweringFlag &&
                getTargetFeatureValue(KV_CONST_MEMORY_SIZE) > 4 * File.getEnd();
  if (!TM.CompileOpts.Program.isKernel())
    mergeTables(M);
  for (GlobalVariable &G : make_early_inc_range(M.globals()))
    placeGlobal(G);
}

/// A global that stands for data in constant registers.
GlobalVariable *DataPlacement::moveIntoFile(Type *Ty, Constant *Initializer) {
  return new GlobalVariable(
      M, Ty, /*isConstant=*/true,
      Initializer ? GlobalValue::InternalLinkage : GlobalValue::ExternalLinkage,
      Initializer, "", nullptr, GlobalValue::NotThreadLocal,
      CONSTANT_FILE_ADDR_SPACE);
}

//===----------------------------------------------------------------------===//
// Arguments and preamble constants
//===----------------------------------------------------------------------===//

/// Data behind arguments starts at \p Start for each kernel, unless kernels
/// call functions: then nobody may use what belongs to another. Returns the end
/// of all.
unsigned DataPlacement::promoteArguments(ArrayRef<ArgVal> Candidates,
                                         unsigned Start, unsigned Budget) {
  const unsigned Granule = getTargetFeatureValue(KV_CONST_GRANULE);
  const unsigned First = alignTo(Start, Granule);
  const bool Shared = TM.HasCalls;
  unsigned Next = First, End = Start, Kernel = 0;
  int Free = int(Budget) - int(First);
  for (ArgVal Record : Candidates) {
    const int Size = alignTo(Record.NumWords, Granule);
    if (Record.KernelOrdinal != Kernel) {
      Kernel = Record.KernelOrdinal;
      Next = First;
      if (!Shared)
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
        *moveIntoFile(Pointee, nullptr),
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

/// Gives the constants that the preamble computes their registers, in an area
/// of their own.
void DataPlacement::placePreambleConstants() {
  File.take(0, ConstantUse::Data, AreaAlignment);
  NamedMDNode *Constants = M.getNamedMetadata("kgpu.preamble.const");
  if (!Constants || !Constants->getNumOperands())
    return;
  // Like arguments of 64 bits, pairs begin at even registers: they come first.
  for (const bool IsPair : {true, false})
    for (unsigned I = 0; I != Constants->getNumOperands(); ++I) {
      KGPUSymbolAllocInfo Symbol;
      KGPUSymbolAllocInfo::getSymbolMetadata(Constants->getOperand(I), Symbol);
      if ((Symbol.Var->getAlignment() == 8) != IsPair)
        continue;
      const Optional<unsigned> Place =
          File.take(Symbol.NumComponents, ConstantUse::Data);
      KCLC_ASSERT(Place && "no constant registers for results of the preamble");
      Symbol.placeAt(*Place);
      Constants->setOperand(I, Symbol.convertToMetadata(M.getContext()));
      PreambleConstants.insert(Symbol.Var);
    }
  File.take(0, ConstantUse::Data, getTargetFeatureValue(KV_CONST_GRANULE));
}

//===----------------------------------------------------------------------===//
// Globals
//===----------------------------------------------------------------------===//

/// The size of the scalars that \p Ty is made of, if constant registers can
/// hold them one by one; else 0.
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

/// Whether \p C has an address in it, which the runtime fills in in memory
/// alone.
static bool holdsAddress(const Constant &C) {
  return isa<GlobalValue, ConstantExpr>(C) ||
         any_of(C.operands(), [](const Use &Part) {
           return holdsAddress(*cast<Constant>(Part));
         });
}

/// Whether constant registers have room for \p G, and the right size.
bool DataPlacement::fitsIntoFile(const GlobalVariable &G) {
  const unsigned Bits = getScalarBits(G.getValueType());
  // Shaders have no half constants, only full ones that they read as halves.
  if (!Bits || !G.hasInitializer() || holdsAddress(*G.getInitializer()) ||
      (Bits == 16 && !TM.CompileOpts.Program.isKernel()))
    return false;
  const unsigned Size =
      divideCeil(M.getDataLayout().getTypeAllocSize(G.getValueType()), 4);
  return TakesTables && File.getRoom(ConstantUse::Table) > Size + AreaAlignment;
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
  GlobalVariable *Data = moveIntoFile(Ty, G.getInitializer());
  Reads.redirect(*Data, {Record.First, Count, ConstantFileLocation::Scalar});
  Data->takeName(&G);
  G.eraseFromParent();
  TM.Records.addPromotedConstantsInfo(Data, Record);
  File.use(File.getEnd() - 1);
  return true;
}

/// The runtime copies the data into memory; their address needs a place.
void DataPlacement::placeInMemory(GlobalVariable &G) {
  GlobaVal Record;
  Record.Count = TM.is64Bit() ? 2 : 1;
  Record.ByReference = true;
  Record.First = alignTo(NextAddress, AreaAlignment);
  NextAddress = Record.First + Record.Count;
  TM.Records.addPromotedConstantsInfo(&G, Record);
  File.use(NextAddress - 1);
}

/// Whether \p G is data that code can reach by an address. Shaders may have
/// tables in private memory, too.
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

/// What cannot move into registers stays in memory. Shaders have no runtime
/// that would put it there.
void DataPlacement::placeGlobal(GlobalVariable &G) {
  const bool IsKernel = TM.CompileOpts.Program.isKernel();
  G.removeDeadConstantUsers();
  if (G.use_empty() || PreambleConstants.count(&G) || !isData(G, IsKernel))
    return;
  if (!IsKernel && isTable(G)) {
    expandCopies(G, fitsIntoFile(G) || hasOwnBuffer(M));
    G.removeDeadConstantUsers();
    if (removeUnreadAddresses(G))
      return;
    if (separateFromVariables(G))
      return placeGlobal(G);
  }
  if (promoteGlobal(G))
    return;
  if (IsKernel)
    placeInMemory(G);
  else if (!moveToOwnBuffer(G))
    copyToStack(G);
}
