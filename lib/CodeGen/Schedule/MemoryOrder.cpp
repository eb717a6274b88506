//===- MemoryOrder.cpp - Dependences between memory accesses --------------===//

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

/// Whether \p MI is an atomic operation in local memory. Unlike other atomic
/// operations, it is no barrier for all accesses. But the variable may be a
/// lock, which can protect any memory, so that only loads of global memory can
/// be reordered with \p MI.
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

/// Whether \p MI may have memory dependences.
static bool mayHaveDependences(const MachineInstr &MI, AAResults *AA) {
  return ordersAllAccesses(MI) || MI.mayStore() ||
         (MI.mayLoad() && !MI.isDereferenceableInvariantLoad(AA));
}

/// Appends the underlying objects of \p MMO. Returns false if these are
/// unknown, or may have aliases.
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

/// Whether \p A and \p B access different address spaces. Generic accesses can
/// be to any of them.
static bool haveDifferentSpaces(const MachineInstr &A, const MachineInstr &B) {
  const auto IsSpecific = [](KGPUMemType Type) {
    return Type == MEM_LOCAL || Type == MEM_GLOBAL || Type == MEM_PRIVATE;
  };
  const KGPUMemType InA = KGPUInstrInfo::getMemType(A),
                    InB = KGPUInstrInfo::getMemType(B);
  return InA != InB && IsSpecific(InA) && IsSpecific(InB);
}

namespace {

struct Access {
  const MachineInstr *MI;
  /// The underlying objects; empty if they are unknown.
  TinyPtrVector<const void *> Objects;
  SUnit *Unit = nullptr;

  explicit Access(const MachineInstr &MI, SUnit *Unit = nullptr)
      : MI(&MI), Objects(getObjects(MI)), Unit(Unit) {}
};

/// Adds the edges between memory accesses, bottom-up.
class MemoryOrder {
public:
  explicit MemoryOrder(AAResults *AA) : AA(AA) {}
  void add(SUnit &SU);

private:
  void setBarrier(SUnit &SU, unsigned NumBelow);

  AAResults *AA;
  SUnit *Barrier = nullptr;         ///< The nearest barrier below.
  SmallVector<Access, 16> Accesses; ///< Accesses above it, the lowest first.
};

} // namespace

/// Comparing each access with all others takes quadratic time. At this number
/// of accesses, the middle one becomes a barrier for the lower half.
static constexpr unsigned MaxAccesses = 100;

static bool mayOverlap(const Access &A, const Access &B) {
  const MachineInstr &MIA = *A.MI, &MIB = *B.MI;
  const auto IsGlobalLoad = [](const MachineInstr &MI) {
    return !MI.mayStore() && KGPUInstrInfo::getMemType(MI) == MEM_GLOBAL;
  };
  if (isLocalAtomic(MIA) || isLocalAtomic(MIB))
    return !IsGlobalLoad(MIA) && !IsGlobalLoad(MIB);
  if ((!MIA.mayStore() && !MIB.mayStore()) || haveDifferentSpaces(MIA, MIB))
    return false;
  const auto IsShared = [&](const void *Object) {
    return is_contained(B.Objects, Object);
  };
  return (A.Objects.empty() || B.Objects.empty() ||
          any_of(A.Objects, IsShared)) &&
         MIA.mayAlias(nullptr, MIB, /*UseTBAA=*/false);
}

/// Makes \p SU a barrier for the \p NumBelow lowest accesses, and removes these
/// from the list.
void MemoryOrder::setBarrier(SUnit &SU, unsigned NumBelow) {
  const auto End = Accesses.begin() + NumBelow;
  for (const Access &Below : make_range(Accesses.begin(), End))
    if (Below.Unit != &SU)
      Below.Unit->addPredBarrier(&SU);
  Accesses.erase(Accesses.begin(), End);
  Barrier = &SU;
}

void MemoryOrder::add(SUnit &SU) {
  const MachineInstr &MI = *SU.getInstr();
  if (!mayHaveDependences(MI, AA))
    return;
  if (Barrier)
    Barrier->addPredBarrier(&SU);
  if (ordersAllAccesses(MI))
    return setBarrier(SU, Accesses.size());
  const Access New(MI, &SU);
  for (const Access &Below : Accesses)
    if (mayOverlap(New, Below)) {
      SDep Edge(&SU, SDep::MayAliasMem);
      Edge.setLatency(!Below.MI->mayStore());
      Below.Unit->addPred(Edge);
    }
  Accesses.push_back(New);
  if (Accesses.size() < MaxAccesses)
    return;
  SUnit &Middle = *Accesses[MaxAccesses / 2 - 1].Unit;
  if (Barrier)
    Barrier->addPredBarrier(&Middle);
  setBarrier(Middle, MaxAccesses / 2);
}

bool KGPU::mustKeepOrder(const MachineInstr &A, const MachineInstr &B,
                         AAResults *AA) {
  return mayHaveDependences(A, AA) && mayHaveDependences(B, AA) &&
         (ordersAllAccesses(A) || ordersAllAccesses(B) ||
          mayOverlap(Access(A), Access(B)));
}

void KGPU::connectAccesses(MutableArrayRef<SUnit> Units, AAResults *AA) {
  MemoryOrder Order(AA);
  for (SUnit &SU : reverse(Units))
    Order.add(SU);
}
