//===- ValueRegisters.cpp - Create virtual registers for IR values --------===//
//
// Creates the virtual registers of an IR value, one for each component of at
// most 32 bits: two for an i64, four for a <4 x float>.
//
// Many instructions read or write a register tuple, which is a sequence of
// consecutive registers. Registers that have to form a tuple, or save
// instructions if they do, get a hint for the register allocator with their
// position in the tuple (RegisterHints.h).
//
//===----------------------------------------------------------------------===//

#include "CodeGen/Select/KGPUFastISel.h"
#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "Support/Recovery.h"

using namespace llvm;

static bool isLoadComponent(const Value *V) {
  unsigned ID = getCalledIntrinsic(V);
  return ID == Intrinsic::kgpu_iload_component ||
         ID == Intrinsic::kgpu_fload_component;
}

/// The address of promoted data is only an offset, which needs one register.
static bool isPromotedAddress(const Value *V) {
  auto *I = dyn_cast<Instruction>(V);
  return I && I->getType()->isPointerTy() && !isa<LoadInst>(I) &&
         KGPU::ConstantFileLocation::of(*I);
}

unsigned KGPUFastISel::getNumRegsForValue(const Value *V) const {
  if (isPromotedAddress(V))
    return 1;
  return getNumElementsForVT(
      TLI.getValueType(DL, V->getType(), /*AllowUnknown=*/true));
}

Register KGPUFastISel::getKGPURegForValue(const Value *V,
                                          const TargetRegisterClass *RC,
                                          Register Preferred,
                                          bool ReserveOnly) {
  if (Register Reg = lookUpRegForValue(V))
    return Reg;

  // These values get their registers elsewhere.
  if (auto *Call = dyn_cast<CallInst>(V)) {
    unsigned ID = getCalledIntrinsic(Call);
    if (ID == Intrinsic::kgpu_alloc_temp_regs)
      return getRegForAllocTempRegIntrinsic(*Call);
    if (ID == Intrinsic::kgpu_global_fget_reg ||
        ID == Intrinsic::kgpu_global_iget_reg)
      return getRegForGetRegIntrinsic(*Call);
    if (KGPU::isCreateMap(ID))
      return getRegsForCreateMapIntrinsic(*Call, Preferred);
  }
  if (auto *Global = dyn_cast<GlobalVariable>(V))
    if (Register Reg = getRegForGlobalWithMetadata(*Global, Preferred))
      return Reg;

  if (Preferred && !isa<Constant>(V)) {
    UpdateValueMap(V, Preferred);
    return Preferred;
  }
  // Ignores the hint for PHI nodes, whose users can need different classes.
  return createRegForValue(V, isa<PHINode>(V) ? nullptr : RC, ReserveOnly);
}

Register KGPUFastISel::createRegForValue(const Value *V,
                                         const TargetRegisterClass *RC,
                                         bool ReserveOnly) {
  if (ReserveOnly && isa<ConstantExpr>(V)) {
    EVT VT = TLI.getValueType(DL, V->getType());
    Register Reg =
        createResultRegs(getRegClassFor(VT.getScalarType()),
                         getNumElementsForVT(VT), KGPURI::RegMustVec);
    UpdateValueMap(V, Reg);
    return Reg;
  }
  if (isa<Constant>(V) || isa<AllocaInst>(V)) {
    SavePoint Saved = enterLocalValueArea();
    Register Reg = materializeRegForValue(V);
    if (Reg)
      UpdateValueMap(V, Reg);
    leaveLocalValueArea(Saved);
    return Reg;
  }

  Type *Ty = V->getType();
  if (auto *ATy = dyn_cast<ArrayType>(Ty)) {
    KCLC_ASSERT(ATy->getNumElements() == 1);
    Register Reg = createResultReg(getRegClassFor(ATy->getElementType()));
    UpdateValueMap(V, Reg);
    return Reg;
  }
  if (Ty->isStructTy()) {
    Register Reg = getRegsForStruct(V);
    UpdateValueMap(V, Reg);
    return Reg;
  }
  auto *I = dyn_cast<Instruction>(V);
  KCLC_ASSERT(I && "Cannot create virtual registers for Value object");
  if (Ty->isVoidTy())
    return Register();
  return createRegsForInstruction(*I, RC);
}

Register KGPUFastISel::createRegsForInstruction(const Instruction &I,
                                                const TargetRegisterClass *RC) {
  EVT VT = TLI.getValueType(DL, I.getType());
  auto *Call = dyn_cast<CallInst>(&I);
  unsigned ID = getCalledIntrinsic(Call);
  KGPURI::Kind Kind = KGPURI::RegNone;
  if (VT.isVector()) {
    RC = getRegClassFor(getBaseType(VT));
    if (ID || (Call && Call->isInlineAsm()))
      Kind = KGPURI::RegMustVec;
  } else if (!RC) {
    RC = getRegClassFor(VT);
    if (VT == MVT::i64)
      Kind = KGPURI::RegMustVec;
  }
  // With 32-bit pointers, no instruction needs consecutive halves.
  if (ID == Intrinsic::kgpu_compose_i64 && !Is64Bit)
    Kind = KGPURI::RegNone;
  else if (ID && coalesceExtractElementsWithCompose(*Call, Kind))
    return lookUpRegForValue(&I);
  createMultipleRegForInstruction(I, RC, Kind);
  return lookUpRegForValue(&I);
}

Register KGPUFastISel::createResultRegs(const TargetRegisterClass *RC,
                                        unsigned Count, KGPURI::Kind Kind) {
  Register First;
  for (unsigned I = 0; I != Count; ++I) {
    Register Reg = createResultReg(RC);
    if (!I)
      First = Reg;
  }
  if (Count >= 2 && Count <= 4)
    KGPURI::setRegHint(MRI, First, Kind, Count);
  return First;
}

/// The first combine call with the argument \p I, or null.
static const CallInst *findCombine(const Instruction &I) {
  for (const User *U : I.users())
    if (isCombineCall(U))
      return cast<CallInst>(U);
  return nullptr;
}

void KGPUFastISel::createMultipleRegForInstruction(
    const Instruction &I, const TargetRegisterClass *RC, KGPURI::Kind Kind) {
  // If only some components of a loaded object have registers yet, those of the
  // rest needn't be consecutive with them.
  bool SplitAtGap = Kind == KGPURI::RegNone && isLoadComponent(&I);
  if (Kind == KGPURI::RegNone)
    Kind = KGPURI::RegMayVec;

  unsigned Count = getNumRegsForValue(&I);
  if (Count >= 2) {
    UpdateValueMap(&I, createResultRegs(RC, Count, Kind));
    return;
  }
  if (const CallInst *Combine = findCombine(I)) {
    groupWithCombinedValues(*Combine, RC, Kind, SplitAtGap);
    return;
  }
  UpdateValueMap(&I, createResultReg(RC));
}

void KGPUFastISel::groupWithCombinedValues(const CallInst &Combine,
                                           const TargetRegisterClass *RC,
                                           KGPURI::Kind Kind, bool SplitAtGap) {
  SmallVector<Register, 4> Regs;
  bool Gap = false;
  for (const Use &Arg : Combine.args()) {
    Regs.push_back(Gap ? Register() : lookUpRegForValue(Arg));
    if (SplitAtGap && Regs.size() > 1 && !Regs.back() && Regs.end()[-2])
      Gap = true;
  }

  bool AnyKnown = false;
  for (unsigned I = 0, E = Regs.size(); I != E; ++I) {
    const Value *Arg = Combine.getArgOperand(I);
    if (Regs[I] && !(Gap && KGPURI::getKind(MRI, Regs[I]) == KGPURI::RegNone)) {
      AnyKnown = true;
      continue;
    }
    if (isa<ConstantInt>(Arg)) {
      Regs[I] = Register();
      continue;
    }
    Regs[I] = isa<ConstantFP>(Arg) ? KGPUFastEmit_f(cast<ConstantFP>(Arg))
                                   : createResultReg(RC);
    UpdateValueMap(Arg, Regs[I]);
  }

  if (!AnyKnown) {
    if (Regs.size() <= 4 && Regs.front() && Regs.back())
      KGPURI::setRegHint(MRI, Regs.front(), Kind,
                         Regs.back() - Regs.front() + 1);
    return;
  }
  // Only groups runs of consecutive registers that belong to no tuple yet.
  auto EndsRun = [&](unsigned I) {
    return I + 1 == Regs.size() || !Regs[I] || Regs[I + 1] != Regs[I] + 1 ||
           KGPURI::getKind(MRI, Regs[I]) != KGPURI::RegNone;
  };
  for (unsigned Begin = 0, I = 0, E = Regs.size(); I != E; ++I) {
    if (!EndsRun(I))
      continue;
    if (I > Begin)
      KGPURI::setRegHint(MRI, Regs[Begin], Kind, I - Begin + 1);
    Begin = I + 1;
  }
}

bool KGPUFastISel::coalesceExtractElementsWithCompose(const CallInst &Call,
                                                      KGPURI::Kind Kind) {
  if (getCalledIntrinsic(&Call) != Intrinsic::kgpu_compose_i64 ||
      (Kind != KGPURI::RegMustVec && Kind != KGPURI::RegMayVec))
    return false;
  auto *Low = dyn_cast<ExtractElementInst>(Call.getArgOperand(0));
  auto *High = dyn_cast<ExtractElementInst>(Call.getArgOperand(1));
  if (!Low || !High || Low->getVectorOperand() != High->getVectorOperand() ||
      !getSingleUser(*Low) || !getSingleUser(*High))
    return false;
  Register A = getKGPURegForValue(Low), B = getKGPURegForValue(High);
  if (!A || B != A + 1 || !A.isVirtual() || !B.isVirtual() ||
      KGPURI::getKind(MRI, A) || KGPURI::getKind(MRI, B) ||
      MRI.getRegClass(A) != MRI.getRegClass(B) ||
      !KGPURegisterInfo::isTempRegisterClass(MRI.getRegClass(A)))
    return false;
  KGPURI::setRegHint(MRI, A, KGPURI::RegMustVec, 2);
  UpdateValueMap(&Call, A, 2);
  return true;
}

Register KGPUFastISel::materializeRegForValue(const Value *V) {
  if (auto *Alloca = dyn_cast<AllocaInst>(V))
    return TargetMaterializeAlloca(*Alloca);
  if (auto *Expr = dyn_cast<ConstantExpr>(V))
    if (Register Reg = SelectOperator(*Expr, Expr->getOpcode()))
      return Reg;
  return TargetMaterializeConstant(*cast<Constant>(V));
}

unsigned KGPUFastISel::generateVectorDest(MachineInstrBuilder &MIB,
                                          unsigned Count, Register First,
                                          unsigned Mask, bool KeepLeading) {
  unsigned End = Count == 1 ? 1 : std::max(Log2_32(Mask | 1) + 1, 1u);
  unsigned Begin =
      KeepLeading || Count == 1
          ? 0
          : std::min<unsigned>(countTrailingZeros(Mask), Count - 1);
  unsigned Used = End - Begin;

  if (isGrouped(First)) {
    unsigned OldSize = KGPURI::getVectorHint(MRI, First).getLength();
    if (OldSize != Used && OldSize > 1)
      KGPURI::resetRegHint(MRI, First, OldSize);
  }
  // The instruction encodes the register of component x: registers for unused
  // leading components have to exist, though nothing defines them.
  if (Used > 1 || Begin)
    KGPURI::setRegHint(MRI, First + Begin, KGPURI::RegMustVec, Used, Begin);

  unsigned Null = KGPU::HW_NULL0;
  for (unsigned I = 0; I != Count; ++I) {
    if (I >= Begin && I < End)
      MIB.addDef(First + I);
    else
      MIB.addDef(Null++, RegState::Dead);
  }
  return End;
}
