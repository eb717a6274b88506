//===- ArrayDimensions.cpp - The dimensions of a flat array ---------------===//

#include "Testing/Passes/ArrayDimensions.h"
#include "llvm/Analysis/ScalarEvolutionExpressions.h"

using namespace llvm;
using namespace llvm::KGPU;

Optional<Offset> Offset::get(const SCEV *Bytes, ScalarEvolution &SE) {
  Offset Place;
  return Place.add(Bytes, 1, SE) && Place.Constant >= 0
             ? Optional<Offset>(std::move(Place))
             : None;
}

bool Offset::add(const SCEV *Part, uint64_t Step, ScalarEvolution &SE) {
  // Larger ones lie outside of local memory.
  constexpr uint64_t MostBytes = 1 << 20;
  switch (Part->getSCEVType()) {
  case scConstant:
    Constant +=
        int64_t(Step) * cast<SCEVConstant>(Part)->getAPInt().getSExtValue();
    return std::abs(Constant) < int64_t(MostBytes);
  case scAddExpr:
    return all_of(cast<SCEVAddExpr>(Part)->operands(),
                  [&](const SCEV *Operand) { return add(Operand, Step, SE); });
  case scMulExpr: {
    const auto Factors = cast<SCEVMulExpr>(Part)->operands();
    const auto *Count = dyn_cast<SCEVConstant>(*Factors.begin());
    if (!Count)
      break;
    SmallVector<const SCEV *, 4> Others(drop_begin(Factors));
    return Count->getAPInt().ult(MostBytes) && Step < MostBytes &&
           add(SE.getMulExpr(Others), Step * Count->getAPInt().getZExtValue(),
               SE);
  }
  case scAddRecExpr: {
    const auto *Counter = cast<SCEVAddRecExpr>(Part);
    const auto *By = dyn_cast<SCEVConstant>(Counter->getStepRecurrence(SE));
    if (!By || !Counter->isAffine() || By->getAPInt().uge(MostBytes) ||
        Step >= MostBytes)
      break;
    if (By->isOne() && Counter->getStart()->isZero())
      break;
    const SCEV *Rounds = SE.getAddRecExpr(
        SE.getZero(Part->getType()), SE.getOne(Part->getType()),
        Counter->getLoop(), Counter->getNoWrapFlags());
    return add(Counter->getStart(), Step, SE) &&
           add(Rounds, Step * By->getAPInt().getZExtValue(), SE);
  }
  default:
    break;
  }
  const SCEV *&Sum = Parts[Step];
  Sum = Sum ? SE.getAddExpr(Sum, Part) : Part;
  return true;
}

Optional<Dimensions> Dimensions::get(ArrayRef<Offset> Offsets,
                                     uint64_t ElementSize, uint64_t Size,
                                     ScalarEvolution &SE) {
  std::map<uint64_t, bool> Steps{{ElementSize, true}};
  for (const Offset &Place : Offsets)
    for (const auto &[Step, Part] : Place.Parts)
      Steps[Step] = true;
  Dimensions D;
  for (const auto &[Step, IsUsed] : Steps) {
    if (!D.All.empty()) {
      if (Step % D.All.back().Step)
        return None;
      D.All.back().Extent = Step / D.All.back().Step;
    }
    D.All.push_back({Step, 1});
  }
  if (D.All.front().Step != ElementSize)
    return None;
  for (const Offset &Place : Offsets)
    if (!D.split(Place, SE))
      return None;
  uint64_t Total = ElementSize;
  for (const Dimension &Dim : D.All)
    Total *= Dim.Extent;
  return Total <= Size ? Optional<Dimensions>(std::move(D)) : None;
}

bool Dimensions::split(const Offset &Place, ScalarEvolution &SE) {
  Digits Parts(All.size());
  int64_t Rest = Place.Constant;
  for (unsigned N = All.size(); N--;) {
    const auto Known = Place.Parts.find(All[N].Step);
    Type *T = Place.Parts.empty() ? Type::getInt32Ty(SE.getContext())
                                  : Place.Parts.begin()->second->getType();
    Parts[N] = SE.getConstant(T, Rest / All[N].Step);
    Rest %= All[N].Step;
    if (Known != Place.Parts.end())
      Parts[N] = SE.getAddExpr(Known->second, Parts[N]);
    const ConstantRange Range = SE.getUnsignedRange(Parts[N]);
    const uint64_t Most = Range.getUnsignedMax().getLimitedValue();
    // The outermost dimension is as long as the program needs it.
    constexpr uint64_t MostElements = 1 << 20;
    if (N + 1 == All.size() && Most < MostElements)
      All[N].Extent = std::max(All[N].Extent, Most + 1);
    if (Most >= All[N].Extent)
      return false;
  }
  Places.push_back(std::move(Parts));
  return Rest == 0;
}

SmallVector<uint64_t, 4> Dimensions::getSteps(ArrayRef<unsigned> Order) const {
  SmallVector<uint64_t, 4> Steps(All.size());
  uint64_t Next = All[0].Step;
  for (const unsigned N : Order) {
    Steps[N] = Next;
    Next *= All[N].Extent;
  }
  return Steps;
}
