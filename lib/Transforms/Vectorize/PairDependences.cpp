//===- PairDependences.cpp - What must stay in front of what --------------===//

#include "Transforms/Vectorize/PairDependences.h"
#include "llvm/Analysis/AliasAnalysis.h"
#include "llvm/IR/Instructions.h"

using namespace llvm;
using namespace llvm::KGPU;

/// Whether \p Later has to stay behind \p I for what they do to memory.
static bool haveConflict(const Instruction &I, const Instruction &Later,
                         AAResults &AA) {
  if (!I.mayWriteToMemory() && !Later.mayWriteToMemory())
    return false;
  const Optional<MemoryLocation> From = MemoryLocation::getOrNone(&I),
                                 To = MemoryLocation::getOrNone(&Later);
  if (From && To && !I.isAtomic() && !Later.isAtomic() && !I.isVolatile() &&
      !Later.isVolatile())
    return !AA.isNoAlias(*From, *To);
  const auto *Call = dyn_cast<CallBase>(&I);
  const auto *LaterCall = dyn_cast<CallBase>(&Later);
  if (Call && To && !Later.isAtomic())
    return isModOrRefSet(AA.getModRefInfo(Call, *To));
  if (LaterCall && From && !I.isAtomic())
    return isModOrRefSet(AA.getModRefInfo(LaterCall, *From));
  return true;
}

PairDependences::PairDependences(ArrayRef<Instruction *> Range, AAResults &AA)
    : All(Range.begin(), Range.end()), Needed(Range.size()),
      Partners(Range.size()) {
  SmallVector<unsigned, 32> Memory;
  for (unsigned N = 0; N != All.size(); ++N) {
    Instruction &I = *All[N];
    Numbers[&I] = Partners[N] = N;
    for (const Value *Operand : I.operands()) {
      const auto Known = Numbers.find(dyn_cast<Instruction>(Operand));
      if (Known != Numbers.end())
        Needed[N].push_back(Known->second);
    }
    if (!I.mayReadOrWriteMemory())
      continue;
    for (const unsigned Before : Memory)
      if (haveConflict(*All[Before], I, AA))
        Needed[N].push_back(Before);
    Memory.push_back(N);
  }
}

unsigned PairDependences::getDistance(const Instruction &A,
                                      const Instruction &B) const {
  const int From = Numbers.lookup(&A), To = Numbers.lookup(&B);
  return std::abs(To - From);
}

bool PairDependences::needs(unsigned User, unsigned Other) const {
  std::vector<bool> Seen(All.size());
  SmallVector<unsigned, 32> Work{User};
  while (!Work.empty()) {
    const unsigned N = Work.pop_back_val();
    if (N == Other)
      return true;
    if (Seen[N])
      continue;
    Seen[N] = true;
    Work.append(Needed[N]);
    if (Partners[N] != N && !Seen[Partners[N]])
      Work.push_back(Partners[N]);
  }
  return false;
}

bool PairDependences::join(const Instruction &A, const Instruction &B) {
  const unsigned X = Numbers.lookup(&A), Y = Numbers.lookup(&B);
  if (needs(X, Y) || needs(Y, X))
    return false;
  Partners[X] = Y;
  Partners[Y] = X;
  return true;
}

void PairDependences::part(const Instruction &A, const Instruction &B) {
  Partners[Numbers.lookup(&A)] = Numbers.lookup(&A);
  Partners[Numbers.lookup(&B)] = Numbers.lookup(&B);
}

/// Puts an instruction behind all that it needs, and in front of \p Behind.
void PairDependences::place(unsigned N, Instruction &Behind,
                            std::vector<bool> &IsPlaced) {
  if (IsPlaced[N])
    return;
  const auto [First, Second] = std::minmax(N, Partners[N]);
  IsPlaced[First] = IsPlaced[Second] = true;
  for (const unsigned Member : {First, Second})
    for (const unsigned Before : Needed[Member])
      place(Before, Behind, IsPlaced);
  All[First]->moveBefore(&Behind);
  if (Second != First)
    All[Second]->moveBefore(&Behind);
}

void PairDependences::reorder() {
  Instruction &Behind = *All.back()->getNextNode();
  std::vector<bool> IsPlaced(All.size());
  for (unsigned N = 0; N != All.size(); ++N)
    place(N, Behind, IsPlaced);
}
