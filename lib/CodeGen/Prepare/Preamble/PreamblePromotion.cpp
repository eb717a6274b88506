//===- PreamblePromotion.cpp - Promote uniform loads to constant registers ===//
//
// The preamble of a shader runs once, before the body starts. It can load
// values into constant registers, which arithmetic can read without a separate
// instruction. Two kinds of reads can become reads of such registers: loads
// from read-only memory at a constant offset from a uniform address, if that
// memory is known to be bound (BoundResources.h), and reads of the constants
// that all shaders of a pipeline share. Here, the load at %p + 16 becomes a
// copy to the registers of @data:
//
//   %v = @llvm.kgpu.load.readonly.memory(%p, 16, ...)    =>
//       @llvm.kgpu.ldgk(..., @data, %p, 16, ...)
//       %v = read @data
//
// Preamble.cpp moves the copies to the preamble.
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
                "Promote uniform loads to constant registers", false, false)

ModulePass *llvm::createPreamblePromotionPass(KGPUTargetMachine *TM) {
  return new PreamblePromotion(TM);
}

static constexpr unsigned WordsPerRow = 4, BytesPerRow = 4 * WordsPerRow;

/// Replaces \p Old with reads of the registers of \p Data, from word \p First
/// on.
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
// Read-only memory
//===----------------------------------------------------------------------===//

namespace {
/// A range of bytes as offsets from an address, with the loads that read it.
struct ByteRange {
  int64_t Begin, End;
  SmallVector<CallInst *, 4> Loads;
};

class MemoryPromotion {
public:
  MemoryPromotion(Function &F, ConstantFile &File) : F(F), File(File) {}
  bool run();

private:
  bool canPromote(const CallInst &Load);
  Optional<int64_t> findRows(const Value &From, const ByteRange &Bytes,
                             int64_t Size) const;
  void copy(Value &From, const ByteRange &Bytes);

  Function &F;
  ConstantFile &File;
  const BoundResources Resources{F};
};
} // namespace

bool MemoryPromotion::canPromote(const CallInst &Load) {
  // The offset of a copy is at most 4095. That includes all rows of a merged
  // range, which later copies may begin with.
  constexpr int64_t MaxEnd = 4096;
  const auto Bytes = getConstantBytes(Load);
  return Bytes && Bytes->Begin >= 0 && Bytes->End <= MaxEnd &&
         Bytes->Begin % 4 == 0 && Load.getType()->getScalarSizeInBits() == 32 &&
         isAvailableInPreamble(*Bytes->Address, Resources) &&
         Resources.areBound(*Bytes);
}

/// Merges ranges that overlap or are adjacent.
static void mergeRanges(std::vector<ByteRange> &Ranges) {
  llvm::stable_sort(Ranges, [](const ByteRange &A, const ByteRange &B) {
    return A.Begin < B.Begin;
  });
  std::vector<ByteRange> Merged;
  for (ByteRange &B : Ranges)
    if (!Merged.empty() && B.Begin <= Merged.back().End) {
      Merged.back().End = std::max(Merged.back().End, B.End);
      Merged.back().Loads.append(B.Loads);
    } else {
      Merged.push_back(std::move(B));
    }
  Ranges = std::move(Merged);
}

/// The offset of \p Size bytes that include \p Bytes and can all be read; None
/// if no such offset is known.
Optional<int64_t> MemoryPromotion::findRows(const Value &From,
                                            const ByteRange &Bytes,
                                            int64_t Size) const {
  // The buffer may end with the last byte.
  for (const int64_t Begin :
       {Bytes.Begin, std::max(Bytes.End - Size, int64_t(0))})
    if (Resources.areBound({&From, Begin, Begin + Size}))
      return Begin;
  return None;
}

void MemoryPromotion::copy(Value &From, const ByteRange &Bytes) {
  const unsigned Rows = divideCeil(Bytes.End - Bytes.Begin, BytesPerRow);
  const auto Begin = findRows(From, Bytes, BytesPerRow * Rows);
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
  // The machine instruction for more rows has hundreds of operands.
  constexpr unsigned MaxRows = 4;
  for (unsigned Row = 0; Row < Rows; Row += MaxRows)
    B.CreateCall(Copy, {B.getInt32(*First), &Data, Base,
                        B.getInt32(*Begin + BytesPerRow * Row), B.getInt32(Row),
                        B.getInt32(std::min(Rows - Row, MaxRows))});
  for (CallInst *Load : Bytes.Loads)
    readRegisters(*Load, Data, (getConstantBytes(*Load)->Begin - *Begin) / 4);
}

bool MemoryPromotion::run() {
  MapVector<Value *, std::vector<ByteRange>> Ranges;
  for (Instruction &I : instructions(F)) {
    if (getIntrinsicID(I) != Intrinsic::kgpu_load_readonly_memory)
      continue;
    auto &Load = cast<CallInst>(I);
    if (!canPromote(Load))
      continue;
    const auto Bytes = getConstantBytes(Load);
    Ranges[Load.getArgOperand(load_readonly_memory::From)].push_back(
        {Bytes->Begin, Bytes->End, {&Load}});
  }
  for (auto &[From, Found] : Ranges) {
    mergeRanges(Found);
    for (const ByteRange &Bytes : Found)
      copy(*From, Bytes);
  }
  return !Ranges.empty();
}

//===----------------------------------------------------------------------===//
// Shared constants
//===----------------------------------------------------------------------===//

/// Whether the chip has the shared constants that \p Read uses. Otherwise
/// reports an error, and replaces \p Read with undef.
static bool checkSharedConstants(CallInst &Read) {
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

static bool promoteSharedConstants(Module &M, KGPUTargetMachine &TM) {
  SmallVector<CallInst *, 8> Reads;
  for (Function &F : M)
    for (Instruction &I : instructions(F))
      if (const unsigned Id = getIntrinsicID(I);
          Id == Intrinsic::kgpu_fget_sc_reg ||
          Id == Intrinsic::kgpu_iget_sc_reg)
        Reads.push_back(cast<CallInst>(&I));
  DenseMap<std::pair<unsigned, unsigned>, GlobalVariable *> Copies;
  for (CallInst *Read : Reads) {
    if (!checkSharedConstants(*Read))
      continue;
    auto Get = [&](unsigned N) {
      return getConstantArg(*Read, N).getZExtValue();
    };
    const unsigned First = Get(fget_sc_reg::First),
                   Count = Get(fget_sc_reg::Count);
    GlobalVariable *&Data = Copies[{First, Count}];
    if (!Data && !getTargetFeatureFlag(KF_NEEDS_STSC)) {
      // Without the STSC instruction, the shared constants are read directly.
      Data = &declareCopiedConstants(M, SharedConstantsBegin + First, Count);
    } else if (!Data) {
      Data = &declareCopiedConstants(M, reserveSharedConstants(TM, M, Count),
                                     Count);
      copySharedConstants(M, *Data, First, Count);
    }
    readRegisters(*Read, *Data, 0);
  }
  return !Reads.empty();
}

bool PreamblePromotion::runOnModule(Module &M) {
  TM = &KGPUTargetMachine::get(*this, TM);
  ConstantFile &File = getConstantFile(*TM, M);
  bool Changed = promoteSharedConstants(M, *TM);
  for (Function &F : M)
    if (canHavePreamble(F, *TM) && getTargetFeatureFlag(KF_HAS_MK5_ISA)) {
      Changed |= lowerCopiedDescriptors(F);
      Changed |= MemoryPromotion(F, File).run();
    }
  return Changed;
}
