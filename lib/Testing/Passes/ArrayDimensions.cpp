//===- ArrayDimensions.cpp - Recover dimensions of flat arrays ------------===//

#include "Testing/Passes/ArrayDimensions.h"
#include "llvm/Analysis/ScalarEvolutionExpressions.h"

using namespace llvm;
using namespace llvm::KGPU;

Optional<Offset> Offset::get(const SCEV *Bytes, ScalarEvolution &SE) {
  Offset Result;
  return Result.add(Bytes, 1, SE) && Result.Constant >= 0
             ? Optional<Offset>(std::move(Result))
             : None;
}

bool Offset::add(const SCEV *Part, uint64_t Stride, ScalarEvolution &SE) {
  // More than the size of local memory.
  constexpr uint64_t MaxBytes = 1 << 20;
  switch (Part->getSCEVType()) {
  case scConstant:
    Constant +=
        int64_t(Stride) * cast<SCEVConstant>(Part)->getAPInt().getSExtValue();
    return std::abs(Constant) < int64_t(MaxBytes);
  case scAddExpr:
    return all_of(
        cast<SCEVAddExpr>(Part)->operands(),
        [&](const SCEV *Operand) { return add(Operand, Stride, SE); });
  case scMulExpr: {
    const auto Factors = cast<SCEVMulExpr>(Part)->operands();
    const auto *Count = dyn_cast<SCEVConstant>(*Factors.begin());
    if (!Count)
      break;
    SmallVector<const SCEV *, 4> Others(drop_begin(Factors));
    return Count->getAPInt().ult(MaxBytes) && Stride < MaxBytes &&
           add(SE.getMulExpr(Others), Stride * Count->getAPInt().getZExtValue(),
               SE);
  }
  case scAddRecExpr: {
    const auto *Counter = cast<SCEVAddRecExpr>(Part);
    const auto *By = dyn_cast<SCEVConstant>(Counter->getStepRecurrence(SE));
    if (!By || !Counter->isAffine() || By->getAPInt().uge(MaxBytes) ||
        Stride >= MaxBytes)
      break;
    if (By->isOne() && Counter->getStart()->isZero())
      break;
    const SCEV *Iterations = SE.getAddRecExpr(
        SE.getZero(Part->getType()), SE.getOne(Part->getType()),
        Counter->getLoop(), Counter->getNoWrapFlags());
    return add(Counter->getStart(), Stride, SE) &&
           add(Iterations, Stride * By->getAPInt().getZExtValue(), SE);
  }
  default:
    break;
  }
  const SCEV *&Sum = Parts[Stride];
  Sum = Sum ? SE.getAddExpr(Sum, Part) : Part;
  return true;
}

Optional<Dimensions> Dimensions::get(ArrayRef<Offset> Offsets,
                                     uint64_t ElementSize, uint64_t Size,
                                     ScalarEvolution &SE) {
  std::map<uint64_t, bool> Strides{{ElementSize, true}};
  for (const Offset &ByteOffset : Offsets)
    for (const auto &[Stride, Part] : ByteOffset.Parts)
      Strides[Stride] = true;
  Dimensions D;
  for (const auto &[Stride, IsUsed] : Strides) {
    if (!D.All.empty()) {
      if (Stride % D.All.back().Stride)
        return None;
      D.All.back().Extent = Stride / D.All.back().Stride;
    }
    D.All.push_back({Stride, 1});
  }
  if (D.All.front().Stride != ElementSize)
    return None;
  for (const Offset &ByteOffset : Offsets)
    if (!D.split(ByteOffset, SE))
      return None;
  uint64_t Total = ElementSize;
  for (const Dimension &Dim : D.All)
    Total *= Dim.Extent;
  return Total <= Size ? Optional<Dimensions>(std::move(D)) : None;
}

bool Dimensions::split(const Offset &ByteOffset, ScalarEvolution &SE) {
  Indexes Parts(All.size());
  int64_t Rest = ByteOffset.Constant;
  for (unsigned N = All.size(); N--;) {
    const auto Known = ByteOffset.Parts.find(All[N].Stride);
    Type *T = ByteOffset.Parts.empty()
                  ? Type::getInt32Ty(SE.getContext())
                  : ByteOffset.Parts.begin()->second->getType();
    Parts[N] = SE.getConstant(T, Rest / All[N].Stride);
    Rest %= All[N].Stride;
    if (Known != ByteOffset.Parts.end())
      Parts[N] = SE.getAddExpr(Known->second, Parts[N]);
    const ConstantRange Range = SE.getUnsignedRange(Parts[N]);
    const uint64_t MaxIndex = Range.getUnsignedMax().getLimitedValue();
    // The extent of the outermost dimension is the largest index plus 1.
    constexpr uint64_t MaxElements = 1 << 20;
    if (N + 1 == All.size() && MaxIndex < MaxElements)
      All[N].Extent = std::max(All[N].Extent, MaxIndex + 1);
    if (MaxIndex >= All[N].Extent)
      return false;
  }
  OffsetIndexes.push_back(std::move(Parts));
  return Rest == 0;
}

SmallVector<uint64_t, 4>
Dimensions::getStrides(ArrayRef<unsigned> Order) const {
  SmallVector<uint64_t, 4> Strides(All.size());
  uint64_t Next = All[0].Stride;
  for (const unsigned N : Order) {
    Strides[N] = Next;
    Next *= All[N].Extent;
  }
  return Strides;
}
