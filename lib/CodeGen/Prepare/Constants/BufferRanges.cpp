//===- BufferRanges.cpp - Candidate ranges of constant buffers ------------===//

#include "CodeGen/Prepare/Constants/BufferRanges.h"
#include "Chip/ProgramKind.h"
#include "IR/Intrinsics/IntrinsicOperands.h"
#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "llvm/Analysis/AssumptionCache.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/Analysis/ScalarEvolution.h"
#include "llvm/Analysis/TargetLibraryInfo.h"
#include "llvm/IR/Dominators.h"
#include "llvm/IR/InstIterator.h"

using namespace llvm;
using namespace llvm::KGPU;

void Range::append(const Range &Other) {
  End = std::max(End, Other.End);
  Loads.append(Other.Loads);
  Uses = SaturatingAdd(Uses, Other.Uses);
}

void Range::alignToBlocks() {
  Begin = alignDown(Begin, RowsPerBlock);
  End = alignTo(End, RowsPerBlock);
}

//===----------------------------------------------------------------------===//
// One load
//===----------------------------------------------------------------------===//

static Optional<unsigned> getConstant(const CallInst &Load, ldc::Argument N) {
  if (auto *C = dyn_cast<ConstantInt>(Load.getArgOperand(N)))
    return unsigned(C->getZExtValue());
  return None;
}

bool KGPU::isIndexedByWords(const CallInst &Load) {
  return getIntrinsicID(Load) == Intrinsic::kgpu_scalar_ldc;
}

Optional<unsigned> KGPU::getRow(const CallInst &Load) {
  const Optional<unsigned> Known = getConstant(Load, ldc::Row);
  return Known ? Optional<unsigned>(*Known /
                                    (isIndexedByWords(Load) ? WordsPerRow : 1))
               : None;
}

SmallVector<CallInst *, 16> KGPU::getBufferLoads(Function &F) {
  SmallVector<CallInst *, 16> Loads;
  for (Instruction &I : instructions(F))
    if (const unsigned Id = getIntrinsicID(I);
        Id == Intrinsic::kgpu_ldc || Id == Intrinsic::kgpu_scalar_ldc)
      Loads.push_back(cast<CallInst>(&I));
  return Loads;
}

/// Whether dynamic indexes are within the limits that a load specifies. Shaders
/// of other producers may use any index, and require zeros past the end of the
/// buffer.
static bool hasLimits(const Module &M) {
  return ProgramKind(M).isGLEX() || (M.getModuleFlag("is_kngc") &&
                                     !M.getModuleFlag("disable_dyn_cbcache"));
}

BufferRanges::BufferRanges(const Module &M)
    : HasBases(M.getNamedMetadata("kgpu.bindless.cb")), HasLimits(hasLimits(M)),
      MayComputeDescriptors(ProgramKind(M).isDX11()) {}

Optional<Buffer> BufferRanges::getBuffer(const CallInst &Load) {
  constexpr unsigned IsBindless = 1;
  const Optional<unsigned> Flags = getConstant(Load, ldc::Attributes),
                           Base = getConstant(Load, ldc::Base),
                           Slot = getConstant(Load, ldc::Slot);
  if (!Flags || !Base)
    return None;
  Buffer From{int(*Base), Slot.getValueOr(0)};
  if (From.isBound() ? (*Flags & IsBindless) != 0 : !HasBases)
    return None;
  if (Slot)
    return From;
  if (From.isBound() || !MayComputeDescriptors)
    return None;
  From.IsComputed = true;
  From.Slot =
      Descriptors.try_emplace(Load.getArgOperand(ldc::Slot), Descriptors.size())
          .first->second;
  return From;
}

Optional<Range> BufferRanges::getRange(CallInst &Load) {
  const Optional<Buffer> From = getBuffer(Load);
  if (!From || Load.getType()->getScalarSizeInBits() != 32)
    return None;
  if (const Optional<unsigned> Row = getRow(Load))
    return Range{*From, *Row, *Row + 1, {&Load}, 0};
  const Optional<unsigned> Begin = getConstant(Load, ldc::BeginByte),
                           End = getConstant(Load, ldc::EndByte);
  if (!HasLimits || !Begin || !End || *Begin >= *End)
    return None;
  return Range{*From,
               *Begin / BytesPerRow,
               unsigned(divideCeil(*End, BytesPerRow)),
               {&Load},
               0};
}

//===----------------------------------------------------------------------===//
// A function
//===----------------------------------------------------------------------===//

namespace {
/// Estimates how often instructions execute, from the trip counts of their
/// loops.
class ExecutionCounts {
public:
  explicit ExecutionCounts(Function &F) : Dominators(F), Loops(Dominators) {
    if (Loops.empty())
      return;
    Library = std::make_unique<TargetLibraryInfo>(NoLibrary);
    Assumptions = std::make_unique<AssumptionCache>(F);
    Evolution = std::make_unique<ScalarEvolution>(F, *Library, *Assumptions,
                                                  Dominators, Loops);
  }

  uint64_t get(const Instruction &I) const {
    constexpr unsigned DefaultTripCount = 8;
    uint64_t Count = 1;
    for (const Loop *L = Loops.getLoopFor(I.getParent()); L;
         L = L->getParentLoop()) {
      const unsigned Known = Evolution->getSmallConstantTripCount(L);
      Count =
          SaturatingMultiply(Count, uint64_t(Known ? Known : DefaultTripCount));
    }
    return Count;
  }

private:
  DominatorTree Dominators;
  LoopInfo Loops;
  TargetLibraryInfoImpl NoLibrary;
  std::unique_ptr<TargetLibraryInfo> Library;
  std::unique_ptr<AssumptionCache> Assumptions;
  std::unique_ptr<ScalarEvolution> Evolution;
};
} // namespace

static uint64_t countUses(const CallInst &Load, const Buffer &From,
                          const ExecutionCounts &Counts) {
  if (Load.getMetadata("kgpu.shader.profiler.buffer.base.ldc"))
    return UINT64_MAX;
  // If there aren't enough registers, buffers in higher slots have a lower
  // priority.
  constexpr unsigned LastPreferredSlot = 14;
  const uint64_t Uses =
      SaturatingMultiply(uint64_t(Load.getNumUses()), Counts.get(Load));
  return From.isBound() && From.Slot > LastPreferredSlot ? Uses / 2 : Uses;
}

std::vector<Range> BufferRanges::collect(Function &F, unsigned MaxRows) {
  std::vector<Range> Ranges;
  const SmallVector<CallInst *, 16> Loads = getBufferLoads(F);
  if (Loads.empty())
    return Ranges;
  const ExecutionCounts Counts(F);
  for (CallInst *Load : Loads) {
    Optional<Range> R = getRange(*Load);
    if (!R)
      continue;
    R->alignToBlocks();
    if (R->size() > MaxRows)
      continue;
    R->Uses = countUses(*Load, R->From, Counts);
    Ranges.push_back(std::move(*R));
  }
  return Ranges;
}
