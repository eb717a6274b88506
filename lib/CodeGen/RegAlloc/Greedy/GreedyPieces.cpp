//===- GreedyPieces.cpp - Places for what one instruction needs -----------===//
//
// A spilled register still needs a place around each instruction that reads or
// writes it. Such a piece cannot be spilled again, so everything else has to
// make room for it. That may not be enough: a vector needs a gap as wide as
// itself, and other pieces of the same instruction may lie so that there is
// none. Then all of them look for new places together.
//
//===----------------------------------------------------------------------===//

#include "CodeGen/RegAlloc/Greedy/GreedyAllocator.h"
#include "CodeGen/State/RegisterHints.h"
#include "llvm/CodeGen/LiveIntervals.h"
#include "llvm/CodeGen/VirtRegMap.h"

using namespace llvm;

/// Registers that move together, and where they may go.
struct KGPURAGreedy::Unit {
  struct Place {
    MCRegister Base;
    float Cost; ///< Of what has to leave it for good.
  };
  VectorIntvInfo Group;
  SmallVector<Place, 16> Places;
  MCRegister Chosen;

  explicit Unit(const VectorIntvInfo &Group) : Group(Group) {}
  unsigned size() const { return Group.Members.size(); }
};

VectorIntvInfo KGPURAGreedy::getGroup(Register Reg) const {
  if (const VectorIntvInfo *Vector = findVector(Reg))
    return *Vector;
  VectorIntvInfo Single;
  Single.Members.push_back(Reg);
  return Single;
}

bool KGPURAGreedy::isPiece(Register Reg) {
  const auto IsStuck = [&](Register Member) {
    return !Member || info(Member).Stage == StageDone ||
           !LIS->getInterval(Member).isSpillable();
  };
  const VectorIntvInfo *Vector = findVector(Reg);
  return Vector ? all_of(Vector->Members, IsStuck) : IsStuck(Reg);
}

void KGPURAGreedy::markPiece(Register Reg) {
  info(Reg).Stage = StageDone;
  LIS->getInterval(Reg).markNotSpillable();
}

/// Calls \p Visit for each virtual register that meets \p LI in \p Phys or in a
/// register that shares its storage, until that returns false. False also when
/// something there can never leave.
template <typename Function>
bool KGPURAGreedy::visitHolders(LiveInterval &LI, MCRegister Phys,
                                Function Visit) {
  for (MCPhysReg Alias : Registers.getOverlapping(Phys)) {
    if (Matrix->isFixed(LI, Alias))
      return false;
    for (const LiveInterval *Other :
         Matrix->query(LI, Alias).interferingVRegs())
      if (!Visit(Other->reg()))
        return false;
  }
  return true;
}

/// Calls \p Visit for each member and its position until that returns false.
template <typename Function>
bool KGPURAGreedy::visitMembers(const VectorIntvInfo &Group,
                                Function Visit) const {
  for (unsigned I = 0; I < Group.Members.size(); ++I)
    if (Group.Members[I] && !Visit(LIS->getInterval(Group.Members[I]), I))
      return false;
  return true;
}

/// \p Group with all pieces that are anywhere at the same time.
SmallVector<KGPURAGreedy::Unit, 8>
KGPURAGreedy::findNeighbours(const VectorIntvInfo &Group,
                             SmallDenseSet<Register, 32> &Moving) {
  constexpr unsigned MaxUnits = 24;
  SmallVector<Unit, 8> Units;
  const auto Add = [&](const VectorIntvInfo &New) {
    Units.emplace_back(New);
    visitMembers(New, [&](LiveInterval &LI, unsigned) {
      Moving.insert(LI.reg());
      return true;
    });
  };
  const auto AddHolder = [&](Register Holder) {
    if (!Moving.count(Holder) && isPiece(Holder) &&
        KGPURI::getKind(*MRI, Holder) != KGPURI::RegConst)
      Add(getGroup(Holder));
    return true;
  };
  Add(Group);
  for (unsigned I = 0; I < Units.size() && Units.size() < MaxUnits; ++I) {
    const VectorIntvInfo Next = Units[I].Group;
    visitMembers(Next, [&](LiveInterval &LI, unsigned) {
      for (MCPhysReg Phys : getOrder(LI.reg()))
        visitHolders(LI, Phys, AddHolder);
      return true;
    });
  }
  return Units;
}

/// Where \p U could go if only \p Moving were there, the cheapest first.
void KGPURAGreedy::findPlaces(Unit &U,
                              const SmallDenseSet<Register, 32> &Moving) {
  for (MCPhysReg Base : getBases(U.Group)) {
    float Cost = 0;
    const auto CanLeave = [&](Register Holder) {
      if (Moving.count(Holder))
        return true;
      Cost += LIS->getInterval(Holder).weight();
      return KGPURI::getKind(*MRI, Holder) != KGPURI::RegConst &&
             !isPiece(Holder);
    };
    if (visitMembers(U.Group, [&](LiveInterval &LI, unsigned Position) {
          return visitHolders(LI, Base + Position, CanLeave);
        }))
      U.Places.push_back({Base, Cost});
  }
  stable_sort(U.Places, [](const Unit::Place &A, const Unit::Place &B) {
    return A.Cost < B.Cost;
  });
}

bool KGPURAGreedy::areApart(const Unit &A, const Unit &B) const {
  return visitMembers(A.Group, [&](LiveInterval &LI, unsigned I) {
    const SmallVector<MCPhysReg, 3> Taken =
        Registers.getOverlapping(A.Chosen + I);
    return visitMembers(B.Group, [&](LiveInterval &Other, unsigned J) {
      return !is_contained(Taken, B.Chosen + J) || !LI.overlaps(Other);
    });
  });
}

/// Chooses places for the units from \p Next on beside those before it.
bool KGPURAGreedy::choosePlaces(MutableArrayRef<Unit> Units, unsigned Next,
                                unsigned &StepsLeft) const {
  if (Next == Units.size())
    return true;
  Unit &U = Units[Next];
  for (const Unit::Place &P : U.Places) {
    if (!StepsLeft)
      return false;
    --StepsLeft;
    U.Chosen = P.Base;
    if (all_of(Units.take_front(Next),
               [&](const Unit &Placed) { return areApart(U, Placed); }) &&
        choosePlaces(Units, Next + 1, StepsLeft))
      return true;
  }
  return false;
}

bool KGPURAGreedy::makeRoom(const VectorIntvInfo &Group) {
  Matrix->invalidateVirtRegs();
  SmallDenseSet<Register, 32> Moving;
  SmallVector<Unit, 8> Units = findNeighbours(Group, Moving);
  for (Unit &U : Units)
    findPlaces(U, Moving);
  stable_sort(Units,
              [](const Unit &A, const Unit &B) { return A.size() > B.size(); });
  unsigned StepsLeft = 50000;
  if (!choosePlaces(Units, 0, StepsLeft))
    return false;

  for (Register Member : Moving)
    if (VRM->hasPhys(Member))
      unassign(LIS->getInterval(Member));
  Matrix->invalidateVirtRegs();
  SmallVector<Register, 8> Evicted;
  for (const Unit &U : Units)
    visitMembers(U.Group, [&](LiveInterval &LI, unsigned Position) {
      evictInterference(LI, U.Chosen + Position, Evicted);
      return true;
    });
  for (const Unit &U : Units)
    placeVector(U.Group, U.Chosen);
  enqueueNew(Evicted);
  return true;
}
