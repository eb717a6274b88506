//===- MemoryOrder.cpp - Which accesses of memory stay in order -----------===//

#include "CodeGen/Schedule/MemoryOrder.h"
#include "CodeGen/Target/KGPUInstrInfo.h"
#include "llvm/ADT/TinyPtrVector.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/CodeGen/MachineFrameInfo.h"
#include "llvm/CodeGen/MachineFunction.h"
#include "llvm/CodeGen/PseudoSourceValue.h"
#include "llvm/CodeGen/ScheduleDAG.h"

using namespace llvm;
using namespace llvm::KGPU;

/// Atomic operations order nothing else: that takes a fence. But what a lock
/// protects may be anywhere, so only loads of global memory pass one that is
/// local.
static bool isLocalAtomic(const MachineInstr &MI) {
  return KGPUInstrInfo::isAtomicInstruction(MI) &&
         KGPUInstrInfo::getMemType(MI) == MEM_LOCAL;
}

bool KGPU::mayAcquire(const MachineInstr &MI) {
  return MI.isCall() || MI.hasUnmodeledSideEffects() ||
         MI.hasOrderedMemoryRef();
}

static bool ordersAllAccesses(const MachineInstr &MI) {
  return isLocalAtomic(MI) ? MI.hasUnmodeledSideEffects() : mayAcquire(MI);
}

/// Whether it matters to other accesses where \p MI stands among them.
static bool hasPlace(const MachineInstr &MI, AAResults *AA) {
  return ordersAllAccesses(MI) || MI.mayStore() ||
         (MI.mayLoad() && !MI.isDereferenceableInvariantLoad(AA));
}

/// Appends what \p MMO accesses. False if that may have other names.
static bool addObjects(const MachineMemOperand &MMO,
                       const MachineFrameInfo &Frame,
                       TinyPtrVector<const void *> &Objects) {
  if (const PseudoSourceValue *Pseudo = MMO.getPseudoValue()) {
    Objects.push_back(Pseudo);
    return !Pseudo->isAliased(&Frame);
  }
  SmallVector<Value *, 4> Values;
  if (!MMO.getValue() ||
      !getUnderlyingObjectsForCodeGen(MMO.getValue(), Values))
    return false;
  for (const Value *V : Values)
    Objects.push_back(V);
  return true;
}

static TinyPtrVector<const void *> getObjects(const MachineInstr &MI) {
  const MachineFrameInfo &Frame = MI.getMF()->getFrameInfo();
  TinyPtrVector<const void *> Objects;
  for (const MachineMemOperand *MMO : MI.memoperands())
    if (!addObjects(*MMO, Frame, Objects))
      return {};
  return Objects;
}

static bool areSeparate(const MachineInstr &A, const MachineInstr &B) {
  const auto IsNamed = [](KGPUMemType Type) {
    return Type == MEM_LOCAL || Type == MEM_GLOBAL || Type == MEM_PRIVATE;
  };
  const KGPUMemType InA = KGPUInstrInfo::getMemType(A),
                    InB = KGPUInstrInfo::getMemType(B);
  return InA != InB && IsNamed(InA) && IsNamed(InB);
}

namespace {

struct Access {
  const MachineInstr *MI;
  /// The objects that it may be of; none if nobody knows.
  TinyPtrVector<const void *> Objects;
  SUnit *Unit = nullptr;

  explicit Access(const MachineInstr &MI, SUnit *Unit = nullptr)
      : MI(&MI), Objects(getObjects(MI)), Unit(Unit) {}
};

/// Takes the units from the last to the first.
class MemoryOrder {
public:
  explicit MemoryOrder(AAResults *AA) : AA(AA) {}
  void add(SUnit &SU);

private:
  void setBarrier(SUnit &SU, unsigned NumBehind);

  AAResults *AA;
  SUnit *Barrier = nullptr;         ///< The first one that nothing passes.
  SmallVector<Access, 16> Accesses; ///< In front of it.
};

} // namespace

/// Accesses that may each have to wait for all before them: from this many on,
/// half of them wait for one of them instead.
static constexpr unsigned MostAccesses = 100;

static bool mayOverlap(const Access &A, const Access &B) {
  const MachineInstr &MIA = *A.MI, &MIB = *B.MI;
  const auto IsGlobalLoad = [](const MachineInstr &MI) {
    return !MI.mayStore() && KGPUInstrInfo::getMemType(MI) == MEM_GLOBAL;
  };
  if (isLocalAtomic(MIA) || isLocalAtomic(MIB))
    return !IsGlobalLoad(MIA) && !IsGlobalLoad(MIB);
  if ((!MIA.mayStore() && !MIB.mayStore()) || areSeparate(MIA, MIB))
    return false;
  const auto IsShared = [&](const void *Object) {
    return is_contained(B.Objects, Object);
  };
  return (A.Objects.empty() || B.Objects.empty() ||
          any_of(A.Objects, IsShared)) &&
         MIA.mayAlias(nullptr, MIB, /*UseTBAA=*/false);
}

/// Puts the first \p NumBehind accesses of the list behind \p SU.
void MemoryOrder::setBarrier(SUnit &SU, unsigned NumBehind) {
  const auto End = Accesses.begin() + NumBehind;
  for (const Access &Behind : make_range(Accesses.begin(), End))
    if (Behind.Unit != &SU)
      Behind.Unit->addPredBarrier(&SU);
  Accesses.erase(Accesses.begin(), End);
  Barrier = &SU;
}

void MemoryOrder::add(SUnit &SU) {
  const MachineInstr &MI = *SU.getInstr();
  if (!hasPlace(MI, AA))
    return;
  if (Barrier)
    Barrier->addPredBarrier(&SU);
  if (ordersAllAccesses(MI))
    return setBarrier(SU, Accesses.size());
  const Access New(MI, &SU);
  for (const Access &Behind : Accesses)
    if (mayOverlap(New, Behind)) {
      SDep Edge(&SU, SDep::MayAliasMem);
      Edge.setLatency(!Behind.MI->mayStore());
      Behind.Unit->addPred(Edge);
    }
  Accesses.push_back(New);
  if (Accesses.size() < MostAccesses)
    return;
  SUnit &Middle = *Accesses[MostAccesses / 2 - 1].Unit;
  if (Barrier)
    Barrier->addPredBarrier(&Middle);
  setBarrier(Middle, MostAccesses / 2);
}

bool KGPU::mustKeepOrder(const MachineInstr &A, const MachineInstr &B,
                         AAResults *AA) {
  return hasPlace(A, AA) && hasPlace(B, AA) &&
         (ordersAllAccesses(A) || ordersAllAccesses(B) ||
          mayOverlap(Access(A), Access(B)));
}

void KGPU::connectAccesses(MutableArrayRef<SUnit> Units, AAResults *AA) {
  MemoryOrder Order(AA);
  for (SUnit &SU : reverse(Units))
    Order.add(SU);
}
