//===- EarlyResults.cpp - What loops keep registers for (live ranges) -----===//
//
// Instruction combining moves arithmetic to its reader, even past loops. What
// was loaded in front of them then stays in registers until the end.
//
//   %x = load float, ...           %x = load float, ...
//   %y = load float, ...           %y = load float, ...
//   (loop)                     =>  %sum = fadd float %x, %y
//   %sum = fadd float %x, %y       (loop)
//
//===----------------------------------------------------------------------===//

#include "Transforms/Scalar/EarlyResults.h"
#include "Chip/Occupancy.h"
#include "IR/AddressSpaces.h"
#include "llvm/ADT/DenseMap.h"
#include "llvm/ADT/SmallPtrSet.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/Instructions.h"

using namespace llvm;

namespace {
class EarlyResults {
public:
  EarlyResults(const Loop &L, BasicBlock &Front, BasicBlock &Behind)
      : L(L), Front(Front), Behind(Behind) {}
  bool run();

private:
  bool isKnown(const Value &Operand) const;
  bool isReadLate(const Instruction &I) const;
  void collect();
  void dropWithoutGain();
  bool pays() const;
  void move();

  const Loop &L;
  BasicBlock &Front, &Behind;
  /// Of the block behind the loop, in their order, and null if they stay.
  SmallVector<Instruction *, 32> Results;
  SmallPtrSet<const Value *, 32> Early;
};
} // namespace

/// Whether \p I takes time only. A condition stays at its branch.
static bool isArithmetic(const Instruction &I) {
  const auto *Call = dyn_cast<CallBase>(&I);
  return isSafeToSpeculativelyExecute(&I) && !I.mayReadFromMemory() &&
         !I.getType()->isIntegerTy(1) && !(Call && Call->isConvergent());
}

/// Whether \p V takes a register of its own in the loop while it waits.
static const Instruction *getInRegister(const Value *V) {
  const auto *Load = dyn_cast<LoadInst>(V);
  return Load && Load->getPointerAddressSpace() == CONSTANT_FILE_ADDR_SPACE
             ? nullptr
             : dyn_cast<Instruction>(V);
}

bool EarlyResults::isKnown(const Value &Operand) const {
  const auto *I = dyn_cast<Instruction>(&Operand);
  return !I || Early.count(I) || (I->getParent() != &Behind && !L.contains(I));
}

bool EarlyResults::isReadLate(const Instruction &I) const {
  return any_of(I.users(), [&](const User *U) { return !Early.count(U); });
}

void EarlyResults::collect() {
  for (Instruction &I : Behind)
    if (isArithmetic(I) &&
        all_of(I.operands(), [&](const Value *V) { return isKnown(*V); })) {
      Results.push_back(&I);
      Early.insert(&I);
    }
}

/// Leaves those where they are that need a register for each that they free.
void EarlyResults::dropWithoutGain() {
  for (Instruction *&I : reverse(Results)) {
    const auto Ends = [](const Value *Operand) {
      return getInRegister(Operand) && Operand->hasOneUse();
    };
    if (count_if(I->operands(), Ends) > 1 ||
        any_of(I->users(), [&](const User *U) { return Early.count(U); }))
      continue;
    Early.erase(I);
    I = nullptr;
  }
  erase_value(Results, nullptr);
}

/// Whether what waits for the block behind leaves too few waves, and the
/// results need much fewer registers.
bool EarlyResults::pays() const {
  constexpr unsigned OfLoop = 8, LeastGain = 8;
  SmallPtrSet<const Value *, 32> Waiting;
  unsigned Freed = 0;
  for (const Instruction &Reader : Behind)
    for (const Value *Operand : Reader.operands()) {
      const Instruction *I = getInRegister(Operand);
      if (I && I->getParent() != &Behind && !L.contains(I) &&
          Waiting.insert(I).second)
        Freed += !isReadLate(*I);
    }
  const unsigned Taken = count_if(
      Results, [&](const Instruction *Result) { return isReadLate(*Result); });
  return Freed >= Taken + LeastGain &&
         Waiting.size() + OfLoop > 4 * KGPU::getMostQuads(KGPU::EnoughWaves);
}

/// Each result goes to the last of its operands, so that these end there.
void EarlyResults::move() {
  DenseMap<const Value *, unsigned> Places;
  SmallVector<Instruction *, 32> Next;
  for (Instruction &I : make_range(Front.getFirstInsertionPt(), Front.end())) {
    Next.push_back(&I);
    Places[&I] = Next.size();
  }
  for (Instruction *I : Results) {
    unsigned Place = 0;
    for (const Value *Operand : I->operands())
      Place = std::max(Place, Places.lookup(Operand));
    I->moveBefore(Next[Place]);
    Places[I] = Place;
  }
}

bool EarlyResults::run() {
  collect();
  dropWithoutGain();
  if (Results.empty() || !pays())
    return false;
  move();
  return true;
}

bool KGPU::computeResultsEarly(const Loop &L) {
  BasicBlock *Front = L.getLoopPreheader(), *Behind = L.getUniqueExitBlock();
  if (!Behind || !L.hasDedicatedExits())
    return false;
  bool Changed = EarlyResults(L, *Front, *Behind).run();
  // A branch may lead past the loop if there is nothing to do.
  BasicBlock *Test = Front->getSinglePredecessor(),
             *Join = Behind->getSingleSuccessor();
  if (Test && Join && Join->hasNPredecessors(2) &&
      Test->getTerminator()->getNumSuccessors() == 2 &&
      is_contained(successors(Test), Join))
    Changed |= EarlyResults(L, *Test, *Join).run();
  return Changed;
}
