//===- PairDependences.cpp - Dependence graph for merging pairs -----------===//

#include "Transforms/Vectorize/PairDependences.h"
#include "llvm/Analysis/AliasAnalysis.h"
#include "llvm/IR/Instructions.h"

using namespace llvm;
using namespace llvm::KGPU;

/// Whether \p Later has to stay after \p I because of the memory that they
/// access.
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
    : All(Range.begin(), Range.end()), Dependences(Range.size()),
      Partners(Range.size()) {
  SmallVector<unsigned, 32> Memory;
  for (unsigned N = 0; N != All.size(); ++N) {
    Instruction &I = *All[N];
    Indexes[&I] = Partners[N] = N;
    for (const Value *Operand : I.operands()) {
      const auto Dependence = Indexes.find(dyn_cast<Instruction>(Operand));
      if (Dependence != Indexes.end())
        Dependences[N].push_back(Dependence->second);
    }
    if (!I.mayReadOrWriteMemory())
      continue;
    for (const unsigned Before : Memory)
      if (haveConflict(*All[Before], I, AA))
        Dependences[N].push_back(Before);
    Memory.push_back(N);
  }
}

unsigned PairDependences::getDistance(const Instruction &A,
                                      const Instruction &B) const {
  const int From = Indexes.lookup(&A), To = Indexes.lookup(&B);
  return std::abs(To - From);
}

bool PairDependences::dependsOn(unsigned User, unsigned Other) const {
  std::vector<bool> Seen(All.size());
  SmallVector<unsigned, 32> Work{User};
  while (!Work.empty()) {
    const unsigned N = Work.pop_back_val();
    if (N == Other)
      return true;
    if (Seen[N])
      continue;
    Seen[N] = true;
    Work.append(Dependences[N]);
    if (Partners[N] != N && !Seen[Partners[N]])
      Work.push_back(Partners[N]);
  }
  return false;
}

bool PairDependences::pair(const Instruction &A, const Instruction &B) {
  const unsigned X = Indexes.lookup(&A), Y = Indexes.lookup(&B);
  if (dependsOn(X, Y) || dependsOn(Y, X))
    return false;
  Partners[X] = Y;
  Partners[Y] = X;
  return true;
}

void PairDependences::unpair(const Instruction &A, const Instruction &B) {
  Partners[Indexes.lookup(&A)] = Indexes.lookup(&A);
  Partners[Indexes.lookup(&B)] = Indexes.lookup(&B);
}

/// Moves instruction \p N with its partner before \p End, after all
/// instructions that they depend on.
void PairDependences::schedule(unsigned N, Instruction &End,
                               std::vector<bool> &IsScheduled) {
  if (IsScheduled[N])
    return;
  const auto [First, Second] = std::minmax(N, Partners[N]);
  IsScheduled[First] = IsScheduled[Second] = true;
  for (const unsigned Member : {First, Second})
    for (const unsigned Before : Dependences[Member])
      schedule(Before, End, IsScheduled);
  All[First]->moveBefore(&End);
  if (Second != First)
    All[Second]->moveBefore(&End);
}

void PairDependences::reorder() {
  Instruction &End = *All.back()->getNextNode();
  std::vector<bool> IsScheduled(All.size());
  for (unsigned N = 0; N != All.size(); ++N)
    schedule(N, End, IsScheduled);
}
