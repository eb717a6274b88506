//===- PreamblePromotion.cpp - Shared data in constant registers ----------===//
//
// What all waves of a shader read alike from memory that nobody writes, or from
// the constants that the shaders of a pipeline share, can be in constant
// registers before the first wave starts. The pass leaves calls that copy whole
// rows there, which the preamble takes, and reads of these registers.
//
//===----------------------------------------------------------------------===//

#include "Chip/TargetFeatures.h"
#include "CodeGen/Prepare/Preamble/BoundResources.h"
#include "CodeGen/Prepare/Preamble/Preamble.h"
#include "CodeGen/Prepare/Preamble/PreambleValues.h"
#include "CodeGen/Prepare/PreparePasses.h"
#include "CodeGen/Target/ConstantBudget.h"
#include "IR/AddressSpaces.h"
#include "IR/Intrinsics/InstructionQueries.h"
#include "IR/Intrinsics/IntrinsicOperands.h"
#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "IR/Metadata/SymbolAllocInfo.h"
#include "Passes.h"
#include "Support/Recovery.h"
#include "Transforms/Expansion/UnifiedExpansion.h"
#include "llvm/ADT/MapVector.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/InstIterator.h"

using namespace llvm;
using namespace llvm::KGPU;

namespace {
class PreamblePromotion : public ModulePass {
public:
  static char ID;
  explicit PreamblePromotion(KGPUTargetMachine *TM = nullptr)
      : ModulePass(ID), TM(TM) {}
  bool runOnModule(Module &M) override;

private:
  KGPUTargetMachine *TM;
};
} // namespace

char PreamblePromotion::ID = 0;
INITIALIZE_PASS(PreamblePromotion, "kgpu-preamble-promotion",
                "Preamble promotion", false, false)

ModulePass *llvm::createPreamblePromotionPass(KGPUTargetMachine *TM) {
  return new PreamblePromotion(TM);
}

static constexpr unsigned WordsPerRow = 4, BytesPerRow = 4 * WordsPerRow;

/// Lets \p Old read the registers of \p Data from word \p First on.
static void readRegisters(CallInst &Old, GlobalVariable &Data, unsigned First) {
  IRBuilder<> B(&Old);
  auto *Vector = dyn_cast<FixedVectorType>(Old.getType());
  Type *Element = Old.getType()->getScalarType();
  Function *Read = KGPU::getDeclaration(
      Old.getModule(),
      Element->isIntegerTy() ? unsigned(Intrinsic::kgpu_global_iget_reg)
                             : unsigned(Intrinsic::kgpu_global_fget_reg),
      {Element, Data.getType()});
  auto ReadWord = [&](unsigned N) {
    return B.CreateCall(Read, {&Data, B.getInt32(First + N), B.getInt32(1)});
  };
  Value *Result = UndefValue::get(Old.getType());
  if (!Vector)
    Result = ReadWord(0);
  for (unsigned N = 0; Vector && N != Vector->getNumElements(); ++N)
    Result = B.CreateInsertElement(Result, ReadWord(N), N);
  Old.replaceAllUsesWith(Result);
  Old.eraseFromParent();
}

//===----------------------------------------------------------------------===//
// Memory that nobody writes
//===----------------------------------------------------------------------===//

namespace {
/// Bytes behind one address, with the loads that read them.
struct Blob {
  int64_t Begin, End;
  SmallVector<CallInst *, 4> Loads;
};

class MemoryPromotion {
public:
  MemoryPromotion(Function &F, ConstantFile &File) : F(F), File(File) {}
  bool run();

private:
  bool canPromote(const CallInst &Load);
  Optional<int64_t> placeRows(const Value &From, const Blob &Bytes,
                              int64_t Size) const;
  void copy(Value &From, const Blob &Bytes);

  Function &F;
  ConstantFile &File;
  const BoundResources Resources{F};
};
} // namespace

bool MemoryPromotion::canPromote(const CallInst &Load) {
  constexpr int64_t FarthestByte = 4095;
  const auto Bytes = getConstantBytes(Load);
  return Bytes && Bytes->Begin >= 0 && Bytes->Begin <= FarthestByte &&
         Bytes->Begin % 4 == 0 && Load.getType()->getScalarSizeInBits() == 32 &&
         isAvailableInPreamble(*Bytes->Address, Resources) &&
         Resources.areBound(*Bytes);
}

/// Joins those that overlap or touch.
static void join(std::vector<Blob> &Blobs) {
  llvm::stable_sort(
      Blobs, [](const Blob &A, const Blob &B) { return A.Begin < B.Begin; });
  std::vector<Blob> Joined;
  for (Blob &B : Blobs)
    if (!Joined.empty() && B.Begin <= Joined.back().End) {
      Joined.back().End = std::max(Joined.back().End, B.End);
      Joined.back().Loads.append(B.Loads);
    } else {
      Joined.push_back(std::move(B));
    }
  Blobs = std::move(Joined);
}

/// Where \p Size bytes begin that hold \p Bytes and are all there. None if no
/// such place is known.
Optional<int64_t> MemoryPromotion::placeRows(const Value &From,
                                             const Blob &Bytes,
                                             int64_t Size) const {
  // The buffer may end with the last byte.
  for (const int64_t Begin :
       {Bytes.Begin, std::max(Bytes.End - Size, int64_t(0))})
    if (Resources.areBound({&From, Begin, Begin + Size}))
      return Begin;
  return None;
}

void MemoryPromotion::copy(Value &From, const Blob &Bytes) {
  const unsigned Rows = divideCeil(Bytes.End - Bytes.Begin, BytesPerRow);
  const auto Begin = placeRows(From, Bytes, BytesPerRow * Rows);
  if (!Begin)
    return;
  const Optional<unsigned> First =
      File.take(WordsPerRow * Rows, ConstantUse::Copy, WordsPerRow);
  if (!First)
    return;
  GlobalVariable &Data =
      declareCopiedConstants(*F.getParent(), *First, WordsPerRow * Rows);
  IRBuilder<> B(&*F.getEntryBlock().getFirstInsertionPt());
  Value *Base = cloneComputation(From, B);
  Function *Copy = KGPU::getDeclaration(F.getParent(), Intrinsic::kgpu_ldgk,
                                        {Data.getType(), Base->getType()});
  // The next larger form of the instruction names hundreds of registers.
  constexpr unsigned MostRows = 4;
  for (unsigned Row = 0; Row < Rows; Row += MostRows)
    B.CreateCall(Copy, {B.getInt32(*First), &Data, Base,
                        B.getInt32(*Begin + BytesPerRow * Row), B.getInt32(Row),
                        B.getInt32(std::min(Rows - Row, MostRows))});
  for (CallInst *Load : Bytes.Loads)
    readRegisters(*Load, Data, (getConstantBytes(*Load)->Begin - *Begin) / 4);
}

bool MemoryPromotion::run() {
  MapVector<Value *, std::vector<Blob>> Blobs;
  for (Instruction &I : instructions(F)) {
    if (getIntrinsicID(I) != Intrinsic::kgpu_load_readonly_memory)
      continue;
    auto &Load = cast<CallInst>(I);
    if (!canPromote(Load))
      continue;
    const auto Bytes = getConstantBytes(Load);
    Blobs[Load.getArgOperand(load_readonly_memory::From)].push_back(
        {Bytes->Begin, Bytes->End, {&Load}});
  }
  for (auto &[From, Parts] : Blobs) {
    join(Parts);
    for (const Blob &Part : Parts)
      copy(*From, Part);
  }
  return !Blobs.empty();
}

//===----------------------------------------------------------------------===//
// Constants that shaders share
//===----------------------------------------------------------------------===//

/// Whether the chip has what \p Read asks for. If not, that is an error.
static bool hasSharedConstants(CallInst &Read) {
  const unsigned Words =
      getTargetFeatureValue(KV_MAX_HW_SHARED_CONSTANTS_SIZE_IN_BYTES) / 4;
  if (getConstantArg(Read, fget_sc_reg::First).getZExtValue() +
          getConstantArg(Read, fget_sc_reg::Count).getZExtValue() <=
      Words)
    return true;
  Read.getContext().emitError(&Read, "The chip has only " + Twine(Words) +
                                         " shared constants");
  Read.replaceAllUsesWith(UndefValue::get(Read.getType()));
  Read.eraseFromParent();
  return false;
}

static bool promoteSharedConstants(Function &F, KGPUTargetMachine &TM) {
  SmallVector<CallInst *, 8> Reads;
  for (Instruction &I : instructions(F))
    if (const unsigned Id = getIntrinsicID(I);
        Id == Intrinsic::kgpu_fget_sc_reg || Id == Intrinsic::kgpu_iget_sc_reg)
      Reads.push_back(cast<CallInst>(&I));
  DenseMap<std::pair<Value *, Value *>, GlobalVariable *> Copies;
  for (CallInst *Read : Reads) {
    if (!hasSharedConstants(*Read))
      continue;
    Value *From = Read->getArgOperand(fget_sc_reg::First);
    auto *Count = cast<ConstantInt>(Read->getArgOperand(fget_sc_reg::Count));
    GlobalVariable *&Data = Copies[{From, Count}];
    if (!Data && !getTargetFeatureFlag(KF_NEEDS_STSC)) {
      // The others read a copy.
      Data = &declareCopiedConstants(
          *F.getParent(),
          SharedConstantsBegin + cast<ConstantInt>(From)->getZExtValue(),
          Count->getZExtValue());
    } else if (!Data) {
      Data = &declareCopiedConstants(
          *F.getParent(),
          takeSharedConstants(TM, *F.getParent(), Count->getZExtValue()),
          Count->getZExtValue());
      IRBuilder<> B(&*F.getEntryBlock().getFirstInsertionPt());
      B.CreateCall(KGPU::getDeclaration(F.getParent(), Intrinsic::kgpu_stsc,
                                        Data->getType()),
                   {Data, From, Count});
    }
    readRegisters(*Read, *Data, 0);
  }
  return !Reads.empty();
}

bool PreamblePromotion::runOnModule(Module &M) {
  TM = &KGPUTargetMachine::get(*this, TM);
  ConstantFile &File = getConstantFile(*TM, M);
  bool Changed = false;
  for (Function &F : M) {
    Changed |= promoteSharedConstants(F, *TM);
    if (canHavePreamble(F, *TM) && getTargetFeatureFlag(KF_HAS_MK5_ISA)) {
      Changed |= lowerCopiedDescriptors(F);
      Changed |= MemoryPromotion(F, File).run();
    }
  }
  return Changed;
}
