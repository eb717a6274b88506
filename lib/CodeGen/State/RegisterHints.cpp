//===- RegisterHints.cpp - Hints for consecutive and fixed registers ------===//

#include "CodeGen/State/RegisterHints.h"
#include "Support/Recovery.h"

using namespace llvm;

StringRef KGPURI::getKindName(unsigned K) {
  static constexpr StringRef Names[] = {"",
                                        "KGPURI::RegAgg",
                                        "KGPURI::RegConst",
                                        "KGPURI::RegMustVec",
                                        "KGPURI::RegOpMustVec",
                                        "KGPURI::RegIpMustVec",
                                        "KGPURI::RegMayVec",
                                        "KGPURI::RegImg",
                                        "KGPURI::RegScalar",
                                        "KGPURI::RegPartofAgg",
                                        "",
                                        "KGPURI::RegMustVecUndone",
                                        "KGPURI::RegPref",
                                        "KGPURI::RegFixed"};
  return K < std::size(Names) ? Names[K] : "";
}

/// Replaces the whole hint of \p Reg. Mustn't be called if that would drop
/// other registers that should get the same physical register.
static void setHint(MachineRegisterInfo &MRI, Register Reg, unsigned Kind,
                    unsigned Word) {
  if (Kind && Word && MRI.getRegAllocationHints(Reg).second.size() > 1)
    KCLC_UNREACHABLE("0 && \"More than one hint is unexpected in set hint.\"");
  MRI.setRegAllocationHint(Reg, Kind, Word);
}

void KGPURI::setRegHint(MachineRegisterInfo &MRI, Register First, Kind K,
                        unsigned Count, unsigned LowestComponent) {
  unsigned Known = getKind(MRI, First);
  if (Known == RegConst || isMustVec(Known))
    return;
  KCLC_ASSERT(Count <= VectorHint::MaxLength && "the vector is too long");
  VectorHint Hint;
  Hint.LowestComponent = LowestComponent;
  for (unsigned I = 0; I < Count; ++I) {
    Hint.Position = I;
    Hint.NumFollowing = Count - 1 - I;
    setHint(MRI, First + I, K, Hint.getWord());
  }
}

void KGPURI::mergeVectors(MachineRegisterInfo &MRI, Register First,
                          unsigned Count) {
  if (getKind(MRI, First) == RegConst)
    return;
  unsigned Before = 0, End = Count;
  for (unsigned I = 0; I < Count; ++I) {
    if (!isMustVec(getKind(MRI, First + I)))
      continue;
    const VectorHint Part = getVectorHint(MRI, First + I);
    if (Part.Position > I)
      Before = std::max(Before, Part.Position - I);
    End = std::max(End, I + Part.NumFollowing + 1);
  }
  const Register Start = First - Before;
  const unsigned LowestComponent =
      isMustVec(getKind(MRI, Start)) ? getVectorHint(MRI, Start).LowestComponent
                                     : 0;
  resetRegHint(MRI, Start, Before + End);
  setRegHint(MRI, Start, RegMustVec, Before + End, LowestComponent);
}

void KGPURI::resetRegHint(MachineRegisterInfo &MRI, Register First,
                          unsigned Count) {
  for (unsigned I = 0; I < Count; ++I)
    MRI.setRegAllocationHint(First + I, RegNone, 0);
}

void KGPURI::copyRegAllocationHint(MachineRegisterInfo &MRI, Register From,
                                   Register To) {
  // By value, since setting a hint can reallocate the list.
  auto [K, Values] = MRI.getRegAllocationHints(From);
  MRI.setRegAllocationHint(To, K, Values.empty() ? Register() : Values[0]);
  if (Values.size() > 1)
    MRI.addRegAllocationHint(To, Values[1]);
}

bool KGPURI::updateRegHint(Register From, Register To,
                           MachineRegisterInfo &MRI) {
  unsigned K = getKind(MRI, From);
  if (K == RegNone)
    return true;
  if (K == RegAgg || isMustVec(K))
    return false;
  unsigned Known = getKind(MRI, To);
  if (Known == RegNone || Known == RegMayVec)
    copyRegAllocationHint(MRI, From, To);
  return true;
}
