//===- PseudoInstructions.cpp - Lower pseudo instructions -----------------===//

#include "CodeGen/RegAlloc/Rewrite/PseudoInstructions.h"
#include "CodeGen/RegAlloc/ExtendedUses.h"
#include "CodeGen/RegAlloc/Rewrite/VectorInstructions.h"
#include "CodeGen/Target/KGPUTargetMachine.h"
#include "Support/Recovery.h"
#include "llvm/CodeGen/MachineInstrBuilder.h"
#include "llvm/IR/Module.h"

using namespace llvm;
using namespace llvm::KGPU;

static MachineInstrBuilder buildBefore(MachineInstr &MI, unsigned Opcode) {
  return BuildMI(*MI.getParent(), MI, MI.getDebugLoc(),
                 MI.getMF()->getSubtarget().getInstrInfo()->get(Opcode));
}

static void moveBefore(MachineInstr &MI, unsigned Opcode, Register Dst,
                       const MachineOperand &Src) {
  MOVCVTInstrBuilder::buildMove(*MI.getParent(), MI, Dst, Src, Opcode);
}

static bool isHalf(Register Reg) { return KGPURegisterInfo::isHalfReg(Reg); }

//===----------------------------------------------------------------------===//
// Results with an initial value
//===----------------------------------------------------------------------===//

/// Copies sources of \p MI that overlap \p Dst to a temporary register, from
/// operand \p First to \p Last: \p Dst gets its initial value before \p MI.
static void saveOverlappingSources(MachineInstr &MI, Register Dst,
                                   unsigned First, unsigned Last) {
  for (unsigned I = First; I <= Last; ++I) {
    MachineOperand &MO = MI.getOperand(I);
    if (!MO.isReg() || !KGPURegisterInfo::areOverlappingRegs(MO.getReg(), Dst))
      continue;
    bool Half = isHalf(MO.getReg());
    Register Temporary = Half ? HW_TREG16 : HW_TREG32;
    moveBefore(MI, Half ? HIMOVrr : IMOVrr, Temporary, MO);
    MO.setReg(Temporary);
    MO.setIsKill(false);
  }
}

/// Returns the opcode of a move of \p Value, a register or an immediate,
/// without a conversion.
static unsigned getMove(const MachineOperand &Value, bool Half) {
  if (Value.isReg())
    return Half ? HIMOVrr : IMOVrr;
  if (Value.isFPImm())
    return Half ? HFMOVri : FMOVri;
  return Half ? HIMOVri : IMOVri;
}

/// A shuffle doesn't define the result if the other lane is inactive.
static void initializeShuffle(MachineInstr &MI) {
  Register Dst = MI.getOperand(0).getReg();
  const MachineOperand &Value = MI.getOperand(4);
  saveOverlappingSources(MI, Dst, 1, 2);
  moveBefore(MI, getMove(Value, isHalf(Dst)), Dst, Value);
  MI.addOperand(MachineOperand::CreateReg(Dst, /*isDef=*/false,
                                          /*isImp=*/true));
}

/// The last results of a ray query are only defined on a hit.
static void initializeRayResults(MachineInstr &MI) {
  for (unsigned I = 0, E = MI.getDesc().getNumDefs(); I < E; ++I) {
    MachineOperand &MO = MI.getOperand(I);
    if (!MO.isEarlyClobber())
      continue;
    MO.setIsEarlyClobber(false);
    if (MO.isDead())
      continue;
    buildBefore(MI, IMOVri).addDef(MO.getReg()).addImm(0).addImm(Mod::Default);
    MI.addOperand(MachineOperand::CreateReg(MO.getReg(), /*isDef=*/false,
                                            /*isImp=*/true, /*isKill=*/true));
  }
}

//===----------------------------------------------------------------------===//
// Moves
//===----------------------------------------------------------------------===//

static void lowerVectorMove(MachineInstr &MI, unsigned MoveOpcode) {
  for (unsigned I = 1, E = MI.getNumExplicitOperands(); I < E; ++I)
    moveBefore(MI, MoveOpcode, MI.getOperand(0).getReg() + I - 1,
               MI.getOperand(I));
  MI.eraseFromParent();
}

static void lowerExtractHalf(MachineInstr &MI) {
  const KGPUTargetMachine &TM = KGPUTargetMachine::get(*MI.getMF());
  const Register Dst = MI.getOperand(0).getReg(),
                 Src = MI.getOperand(1).getReg();
  const unsigned Index = MI.getOperand(2).getImm();
  const MCRegister Low = KGPURegisterInfo::getLowHalf(
      Src, TM.getRegFileMode() == RegFile_SinglePool);
  const int64_t Word = KGPUInstrInfo::getModifierVal(MI);
  // If both registers share their storage, no move is necessary.
  if (!Low || Dst != Low + Index) {
    if (Index == 0)
      buildBefore(MI, CVTr)
          .addDef(Dst)
          .addReg(Src)
          .addImm(MOVCVTInstrInfo::getCVTTypes(KGPU_DT_U32, KGPU_DT_U16))
          .addImm(Word);
    else
      buildBefore(MI, ISHRri).addDef(Dst).addReg(Src).addImm(16).addImm(Word);
  } else {
    // LLVM doesn't know that the registers overlap.
    MI.getMF()->getRegInfo().invalidateLiveness();
  }
  MI.eraseFromParent();
}

/// Returns the value of A1 that \p User needs: the numbers of its registers.
static unsigned getA1Value(const MachineInstr &User) {
  ISAOperandLoc Low = KGPUInstrInfo::getISASrcOpdLoc(User, 3),
                High = KGPUInstrInfo::getISASrcOpdLoc(User, 4);
  KCLC_ASSERT(Low.isPresent() && "FAKEMOVA1 used for instruction with no src3");
  unsigned Value = User.getOperand(Low.First).getReg() - R0_0;
  if (High.isPresent())
    Value |= (User.getOperand(High.First).getReg() - R0_0) << 8;
  return Value;
}

static void setA1ForUsers(MachineInstr &MI) {
  Optional<unsigned> Current;
  auto End = MI.getParent()->end();
  for (auto I = std::next(MI.getIterator());
       I != End && !MI.getOperand(0).isDead(); ++I) {
    if (I->readsRegister(HW_A1)) {
      unsigned Required = getA1Value(*I);
      if (Current != Required)
        buildBefore(*I, IMOVA1i)
            .addDef(HW_A1)
            .addImm(Required)
            .addImm(Mod::Default);
      Current = Required;
    }
    if (I->killsRegister(HW_A1) || I->definesRegister(HW_A1))
      break;
  }
  MI.eraseFromParent();
}

//===----------------------------------------------------------------------===//
// Debugging and yields
//===----------------------------------------------------------------------===//

// How many vec4 registers are dumped or reset.
static constexpr unsigned NumDumpedQuads = 32;

static void dumpRegisters(MachineInstr &MI) {
  Register Address = MI.getOperand(MI.getNumExplicitOperands() - 1).getReg();
  const bool IsPair = MI.getNumOperands() > MI.getNumExplicitOperands();
  for (unsigned Quad = 0; Quad < NumDumpedQuads; ++Quad) {
    MachineInstrBuilder Store =
        buildBefore(MI, IsPair ? ISTOREg64 : ISTOREg).addReg(Address);
    if (IsPair)
      Store.addReg(Address + 1);
    Store.addImm(16 * Quad);
    for (unsigned I = 0; I < 4; ++I)
      Store.addReg(R0_0 + 4 * Quad + I, RegState::Undef);
    Store.addImm(4).addImm(Mod::Default);
  }
  MI.eraseFromParent();
}

static void resetRegisters(MachineInstr &MI) {
  constexpr uint64_t FourTimes = Mod::Default | Mod::Rpt.of(3);
  for (Register First = R0_0; First < R0_0 + 4 * NumDumpedQuads;
       First = First + 4)
    buildBefore(MI, IMOVri)
        .addDef(First)
        .addImm(0)
        .addImm(FourTimes)
        .addReg(First + 1, RegState::ImplicitDefine)
        .addReg(First + 2, RegState::ImplicitDefine)
        .addReg(First + 3, RegState::ImplicitDefine);
  MI.eraseFromParent();
}

/// Jumps to the instruction after a yield, whose number is the operand.
static void returnFromYield(MachineInstr &MI) {
  Module &M = *const_cast<Module *>(MI.getMF()->getFunction().getParent());
  auto *Type = ArrayType::get(Type::getInt32Ty(M.getContext()), 8);
  auto *Addresses =
      cast<GlobalVariable>(M.getOrInsertGlobal("YieldRetAddrArray", Type));
  Addresses->setConstant(true);
  moveBefore(MI, IMOVrr, HW_SP, MI.getOperand(0));
  buildBefore(MI, NOP).addImm(5).addImm(Mod::Default);
  buildBefore(MI, JUMP_IMM)
      .addGlobalAddress(Addresses, MI.getOperand(1).getImm())
      .addImm(Mod::Default);
  MI.eraseFromParent();
}

//===----------------------------------------------------------------------===//
// Lowering by opcode
//===----------------------------------------------------------------------===//

/// Excludes dead results from the write mask.
static void setLodMask(MachineInstr &MI) {
  uint64_t Word = KGPUInstrInfo::getModifierVal(MI), Mask = 0;
  for (unsigned I = 0, E = MI.getNumExplicitDefs(); I < E; ++I) {
    MachineOperand &MO = MI.getOperand(I);
    if (MO.isDead() || KGPURegisterInfo::isNullOrDummyReg(MO.getReg()))
      MO.setReg(HW_NULL0);
    else
      Mask |= uint64_t(1) << I;
  }
  if (!Mask)
    return MI.eraseFromParent();
  Mod::WriteMask.set(Word, Mask);
  KGPUInstrInfo::setModifierVal(MI, Word);
}

/// Removes markers that only the allocator needed, and records the registers of
/// inputs and outputs. Markers that keep values live remain until the pre-emit
/// pass.
static void lowerMarker(MachineInstr &MI) {
  KGPUTargetMachine &TM = KGPUTargetMachine::get(*MI.getMF());
  const unsigned End = MI.getNumExplicitOperands();
  switch (MI.getOpcode()) {
  case IFAKEMOVri:
  case IFAKEMOV2ri:
  case IFAKEMOV3ri:
  case IFAKEMOV4ri:
    TM.Globals.addBasePhysRegtoGregMap(
        unsigned(MI.getOperand(MI.getNumExplicitDefs()).getImm()),
        MI.getOperand(0).getReg());
    return;
  case FAKESTOREv1:
  case FAKESTOREv2:
  case FAKESTOREv3:
  case FAKESTOREv4:
    TM.Globals.addBasePhysRegtoGregMap(MI.getOperand(End - 3).getGlobal(),
                                       MI.getOperand(0).getReg() -
                                           MI.getOperand(End - 2).getImm());
    return;
  case COMBINEVEC2:
  case COMBINEVEC3:
  case COMBINEVEC4:
  case PROFILE_BUFFER_BASE_PTR:
  case PROFILEREGIONSTART:
  case PROFILEREGIONEND:
  case IBARY:
  case ICONST:
  case ITEX:
  case ITEXMUL:
    return;
  }
  // Pseudo instructions that compute a value have been expanded before.
  KCLC_ASSERT((MI.getOpcode() <= LastGenericOpcode ||
               MI.getOpcode() == RESERVE_REG || !MI.getNumExplicitDefs()) &&
              "a pseudo instruction with a result is left after allocation");
  MI.eraseFromParent();
}

void KGPU::lowerPseudoInstr(MachineInstr &MI) {
  switch (MI.getOpcode()) {
  case CREATE_REGi:
  case CREATE_REGr:
  case READ_REG:
  case WRITE_REG:
    moveBefore(MI, MI.getOperand(2).getImm(), MI.getOperand(0).getReg(),
               MI.getOperand(1));
    return MI.eraseFromParent();
  case FVEC2MOVi:
  case FVEC4MOVi:
    return lowerVectorMove(MI, FMOVri);
  case VEC2MOVi:
  case VEC4MOVi:
    return lowerVectorMove(MI, IMOVri);
  case VECTORr:
    return lowerVectorInstr(MI);
  case EXTRACT_HALFREG:
    return lowerExtractHalf(MI);
  case IFAKEMOVA1:
    return setA1ForUsers(MI);
  case HIFAKEMOVA1:
    KCLC_UNREACHABLE("Opcode != KGPU::HIFAKEMOVA1 && \"setting A1 with halfreg "
                     "ids not yet supported\"");
  case GETLODi:
  case GETLODr:
    return setLodMask(MI);
  case RAY_INTERSECTION:
    return initializeRayResults(MI);
  case YIELD_RETURN_JUMP:
    return returnFromYield(MI);
  case RESETGPR:
    return resetRegisters(MI);
  case DUMPALLGPRS:
    return dumpRegisters(MI);
  }
  if (LDSTInstrInfo::isSHFL(MI))
    return initializeShuffle(MI);
  if (KGPUInstrInfo::isExtendRegUseInstruction(MI))
    replaceExtendedUse(MI);
  else if (KGPUInstrInfo::isFakeInstruction(MI) && !MI.isDebugInstr())
    lowerMarker(MI);
}

//===----------------------------------------------------------------------===//
// Uniform registers
//===----------------------------------------------------------------------===//

void KGPU::legalizeUniformOperands(MachineInstr &MI) {
  KGPUInstrClass Class = KGPUInstrInfo::getInstrClass(MI);
  if ((Class != KIC_ALU2 && Class != KIC_EFU) || !MI.getNumExplicitDefs() ||
      KGPUInstrInfo::isRelAddrInstruction(MI))
    return;
  unsigned NumShared = 0, NumOthers = 0;
  for (const MachineOperand &MO : MI.explicit_uses()) {
    if (!MO.isReg() || !MO.getReg())
      continue;
    const TargetRegisterClass *RC =
        KGPURegisterInfo::getPhysRegClass(MO.getReg());
    bool IsShared = KGPURegisterInfo::isUGPRRegisterClass(RC) ||
                    KGPURegisterInfo::isConstRegisterClass(RC);
    ++(IsShared ? NumShared : NumOthers);
  }

  auto IsUniform = [](Register Reg) {
    return KGPURegisterInfo::isUniformReg(Reg);
  };
  MachineOperand &Dst = MI.getOperand(0);
  if (IsUniform(Dst.getReg())) {
    if (!NumOthers)
      return;
    bool Half = isHalf(Dst.getReg());
    Register Temporary = Half ? HW_TREG16 : HW_TREG32;
    BuildMI(
        *MI.getParent(), std::next(MI.getIterator()), MI.getDebugLoc(),
        MI.getMF()->getSubtarget().getInstrInfo()->get(Half ? HIMOVrr : IMOVrr),
        Dst.getReg())
        .addReg(Temporary, RegState::Kill)
        .addImm(Mod::Default);
    Dst.setReg(Temporary);
    return;
  }

  // Predicates of the scalar unit have no such limits.
  if (Mod::UniformPredicate.get(KGPUInstrInfo::getModifierVal(MI)) &&
      KGPURegisterInfo::isPredicateReg(Dst.getReg()))
    return;
  MachineOperand &First = MI.getOperand(1);
  if (NumShared < 2 &&
      !(Class == KIC_EFU && First.isReg() && IsUniform(First.getReg())))
    return;
  bool Half = First.isReg() && KGPUInstrInfo::isHalfSrcInstr(MI, 0);
  Register Temporary = Half ? HW_TREG16 : HW_TREG32;
  if (isHalf(First.getReg()) == Half)
    moveBefore(MI, Half ? HIMOVrr : IMOVrr, Temporary, First);
  else
    buildBefore(MI, CVTr)
        .addDef(Temporary)
        .addReg(First.getReg())
        .addImm(Half ? MOVCVTInstrInfo::getCVTTypes(KGPU_DT_F32, KGPU_DT_F16)
                     : MOVCVTInstrInfo::getCVTTypes(KGPU_DT_F16, KGPU_DT_F32))
        .addImm(Mod::Default);
  First.setReg(Temporary);
}
