//===- Combinations.cpp - Select intrinsics that combine values -----------===//
//
// Selects three kinds of intrinsics that combine values:
//
// - icreate.map2 to icreate.map64, and the same for floats, return a vector of
//   their arguments. These are computed in consecutive registers if possible,
//   and otherwise copied there.
// - icombine2 to icombine64, and the same for floats, have no result. They only
//   hint that their arguments should get consecutive registers.
// - cat returns 32 bits: 16 bits of its first argument in the upper half, and
//   16 bits of its second one in the lower half.
//
//===----------------------------------------------------------------------===//

#include "CodeGen/Select/Intrinsics/Handlers.h"

using namespace llvm;

Register KGPUFastISel::getRegsForCreateMapIntrinsic(const CallInst &I,
                                                    Register Preferred) {
  EVT VT = getLegalType(I.getType());
  unsigned Count = getNumElementsForVT(VT);
  Register First = Preferred;
  if (First)
    KGPURI::setRegHint(MRI, First, KGPURI::RegMustVec, Count);
  else
    First = createResultRegs(getRegClassFor(getBaseType(VT)), Count);
  UpdateValueMap(&I, First, Count);
  return First;
}

/// Whether the instruction that defines \p V, an element of the vector \p Map,
/// can directly define the vector's register \p Element.
static bool canComputeInPlace(KGPUFastISel &S, const Value *V,
                              const CallInst &Map, Register Element) {
  auto *I = dyn_cast<Instruction>(V);
  return I && !isa<PHINode>(I) && !isa<AllocaInst>(I) && getSingleUser(*I) &&
         I->getParent() == Map.getParent() && !S.lookUpRegForValue(I) &&
         S.getRegClassFor(I->getType()) == S.getRegClassFor(Element);
}

bool llvm::KGPUSelectCreateMapIntrinsic(KGPUFastISel &S, const CallInst &I,
                                        ResultFlags) {
  if (!S.needToLowerInstAtDefSite(I, /*AllUses=*/false))
    return true;
  Register Dst = S.getKGPURegForValue(&I);
  EVT VT = getBaseType(S.getLegalType(I.getType()));
  for (const Use &Arg : I.args()) {
    const Value *V = Arg;
    unsigned Count = S.getNumRegsForValue(V);
    if (isa<UndefValue>(V))
      // An undefined element needs a def, too, so that the registers remain a
      // vector.
      S.emit(S.getMovOpc(VT, MovForm::Immediate), Dst, {S.getZero(VT)},
             Mod::Default | Mod::Keep);
    else if (Count == 1 && canComputeInPlace(S, V, I, Dst))
      S.UpdateValueMap(V, Dst);
    else
      S.copyRegs(Dst, S.getKGPURegForValue(V), Count);
    Dst = Dst + Count;
  }
  return true;
}

bool llvm::KGPUSelectCombineIntrinsic(KGPUFastISel &S, const CallInst &I,
                                      ResultFlags) {
  SmallVector<Register, 4> Regs;
  bool Regular = true;
  for (const Value *V : I.args()) {
    // Values that are folded into their users have no register.
    const auto *Member = dyn_cast<Instruction>(V);
    if (!Member || !S.needToLowerInstAtDefSite(*Member, /*AllUses=*/false) ||
        S.detectDConvtPatternAndSkipInstGen(*Member))
      return true;
  }
  for (const Value *V : I.args()) {
    Register Reg = S.getKGPURegForValue(V);
    Regular &= Regs.empty() || Reg == Regs.back() + 1;
    Regular &= KGPURI::getKind(S.MRI, Reg) == KGPURI::RegNone;
    if (!is_contained(Regs, Reg))
      Regs.push_back(Reg);
  }
  if (Regs.size() < 2 || Regs.size() > 4)
    return true;
  // The marker restricts the schedulers, so it is only emitted if a pass uses
  // it.
  const KGPU::CompileOptions &Opts = S.GpuTM.CompileOpts;
  if (!Opts.DisablePreRACombiner || !Opts.NewVectorizer)
    S.emitCombine(Regs);
  if (Regular)
    KGPURI::setRegHint(S.MRI, Regs.front(), KGPURI::RegMayVec, Regs.size());
  return true;
}

bool llvm::KGPUSelectConcatIntrinsic(KGPUFastISel &S, const CallInst &I,
                                     ResultFlags) {
  uint64_t Mode = getConstantArg(I, 2).getZExtValue();
  Register Dst = S.getKGPURegForValue(&I);
  Register A = S.getKGPURegForValue(I.getArgOperand(0));
  Register B = S.getKGPURegForValue(I.getArgOperand(1));
  if (S.isConstReg(A) && S.isConstReg(B))
    S.enforceGPR(A, S.getLegalType(I.getArgOperand(0)->getType()));
  bool IsHalf = S.isHalfReg(A);
  KCLC_ASSERT(!(IsHalf && Mode) && "Op2 for UCAT16rr must be 0");
  S.emit(IsHalf ? KGPU::UCAT16rr : KGPU::UCAT32rr, Dst, {A, B},
         Mod::Default | (Mode & 1 ? Mod::Neg0 : 0) |
             (Mode & 2 ? Mod::Neg1 : 0));
  return true;
}
