//===- RegisterBudget.cpp - How many registers a module may use -----------===//

#include "CodeGen/Target/Registers/RegisterBudget.h"
#include "Chip/TargetFeatures.h"
#include "CodeGen/State/RegisterHints.h"
#include "IR/KernelQueries.h"
#include "Support/Recovery.h"
#include "llvm/ADT/DenseSet.h"
#include "llvm/ADT/SmallSet.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"

using namespace llvm;
using namespace llvm::KGPU;
using Footprint = MinimumFootprint;

//===----------------------------------------------------------------------===//
// The estimate
//===----------------------------------------------------------------------===//

// NumFiles for registers that the estimate leaves out.
static unsigned getFile(const TargetRegisterClass *RC) {
  switch (RC->getID()) {
  case FullRCRegClassID:
    return Footprint::Full;
  case HalfRCRegClassID:
  case ByteRCRegClassID:
    return Footprint::Half;
  case PredRCRegClassID:
    return Footprint::Predicate;
  case UGPRCRegClassID:
    return Footprint::UniformFull;
  case HUGPRCRegClassID:
    return Footprint::UniformHalf;
  case FVGPRRCRegClassID:
    return Footprint::UpperPoolFull;
  case HVGPRRCRegClassID:
    return Footprint::UpperPoolHalf;
  case FPGPRRCRegClassID:
    return Footprint::LowerPoolFull;
  case HPGPRRCRegClassID:
    return Footprint::LowerPoolHalf;
  default:
    return Footprint::NumFiles;
  }
}

// In full registers.
static unsigned getWeight(unsigned Full, unsigned Half) {
  return Full + divideCeil(Half, 2);
}
static unsigned getWeight(const unsigned *Counts) {
  return getWeight(Counts[Footprint::Full], Counts[Footprint::Half]);
}

// Full and half registers only make a maximum together: what weighs most.
static void raise(unsigned *Counts, const unsigned *New) {
  if (getWeight(New) > getWeight(Counts)) {
    Counts[Footprint::Full] = New[Footprint::Full];
    Counts[Footprint::Half] = New[Footprint::Half];
  }
  for (unsigned F = Footprint::Predicate; F < Footprint::NumFiles; ++F)
    Counts[F] = std::max(Counts[F], New[F]);
}

static bool isReadElsewhere(const MachineRegisterInfo &MRI, Register Reg,
                            const MachineBasicBlock *MBB) {
  return any_of(MRI.use_nodbg_instructions(Reg),
                [&](const MachineInstr &MI) { return MI.getParent() != MBB; });
}

static void countInstruction(const MachineInstr &MI, Footprint &Out,
                             DenseSet<Register> &Crossing) {
  const MachineRegisterInfo &MRI = MI.getMF()->getRegInfo();
  SmallSet<Register, 8> Read;
  unsigned Counts[Footprint::NumFiles] = {};
  for (const MachineOperand &MO : MI.operands()) {
    if (!MO.isReg() || !MO.getReg())
      continue;
    Register Reg = MO.getReg();
    unsigned File = getFile(KGPUOperandQueries::getRegClass(MRI, Reg));
    if (File == Footprint::NumFiles)
      continue;
    if (MO.isUse())
      Counts[File] += Read.insert(Reg).second;
    else if (Reg.isVirtual() && isReadElsewhere(MRI, Reg, MI.getParent()))
      Out.AcrossBlocks[File] += Crossing.insert(Reg).second;
  }
  if (MI.isPHI()) {
    // One value arrives while another one leaves.
    unsigned File = getFile(MRI.getRegClass(MI.getOperand(0).getReg()));
    KCLC_ASSERT(File != Footprint::NumFiles && "Invalid register class");
    std::fill(std::begin(Counts), std::end(Counts), 0);
    Counts[File] = 2;
  }
  raise(Out.PerInstruction, Counts);
}

unsigned KGPU::getMinimumGPRFootprintEstimateFrom(const MachineFunction &MF,
                                                  Footprint &Out) {
  const KGPUTargetMachine &TM = KGPUTargetMachine::get(MF);
  Out = Footprint();
  Out.Reserved[Footprint::Full] = 2;
  Out.Reserved[Footprint::Half] = !TM.CompileOpts.DisableReserveHalfRegister;
  DenseSet<Register> Crossing;
  for (const MachineBasicBlock &MBB : MF)
    for (const MachineInstr &MI : MBB)
      if (MI.isPHI() || !KGPUInstrInfo::isFakeInstruction(MI))
        countInstruction(MI, Out, Crossing);

  const MachineRegisterInfo &MRI = MF.getRegInfo();
  for (unsigned I = 0; I < MRI.getNumVirtRegs(); ++I) {
    Register Reg = Register::index2VirtReg(I);
    unsigned File = getFile(MRI.getRegClass(Reg));
    if (File > Footprint::Half)
      continue;
    unsigned Kind = KGPURI::getKind(MRI, Reg);
    Out.Hints[File].RegAgg += Kind == KGPURI::RegAgg;
    Out.Hints[File].RegIpMustVec += Kind == KGPURI::RegIpMustVec;
    Out.Hints[File].RegOpMustVec += Kind == KGPURI::RegOpMustVec;
  }

  const Footprint::HintCounts &Full = Out.Hints[Footprint::Full],
                              &Half = Out.Hints[Footprint::Half];
  unsigned WorkingSet =
      std::max({getWeight(Full.RegIpMustVec, Half.RegIpMustVec),
                getWeight(Out.PerInstruction), getWeight(Out.AcrossBlocks)});
  return std::max<unsigned>(2, divideCeil(getWeight(Out.Reserved), 4)) +
         divideCeil(getWeight(Full.RegAgg, Half.RegAgg), 4) +
         divideCeil(WorkingSet, 4);
}

//===----------------------------------------------------------------------===//
// The budget
//===----------------------------------------------------------------------===//

namespace {
struct KernelLimits {
  unsigned RegPerItem;
  unsigned WorkGroupSize;
  bool HasBarrier;
};
} // namespace

// A called function has to suit all kernels that reach it.
static KernelLimits getLimits(const KGPUTargetMachine &TM, const Function &F) {
  auto Get = [&](const Function &G) {
    return KernelLimits{
        unsigned(TM.get_function_attribute(&G, FuncRegPerItem)),
        unsigned(TM.get_function_attribute(&G, FuncWorkGroupSize)),
        TM.get_function_attribute(&G, FuncHasBarrier) != 0};
  };
  KernelLimits Limits = Get(F);
  if (isOpenclKernelFunction(F))
    return Limits;
  std::set<Function *> Kernels;
  TM.getAllCallingKernels(F, Kernels);
  for (const Function *K : Kernels) {
    const KernelLimits Next = Get(*K);
    // Others run with any number of registers.
    if (!Next.HasBarrier || !Next.RegPerItem)
      continue;
    if (!Limits.HasBarrier)
      Limits = Next;
    Limits.RegPerItem = std::min(Limits.RegPerItem, Next.RegPerItem);
    Limits.WorkGroupSize = std::max(Limits.WorkGroupSize, Next.WorkGroupSize);
  }
  return Limits;
}

/// DirectX shaders have chosen their wave size by now, and with it what room
/// each work-item has.
static bool setRegBudgetDX(const KGPUTargetMachine &TM, const Function &F,
                           unsigned &Budget) {
  const CompileOptions &Opts = TM.CompileOpts;
  const bool IsDouble = TM.getWaveSizeMode() == Wavesize_Double;
  const unsigned Room =
      std::min(MaxQuads, getTargetFeatureValue(KV_MAX_GPR_FOOTPRINT) /
                             (IsDouble ? 2u : 1u));
  const bool IsCompute =
      Opts.ShaderType == Shader_Compute ||
      (Opts.ShaderType == Shader_Kernel && Opts.Language == Language_DXCompute);
  const KernelLimits Limits = getLimits(TM, F);
  if (!IsCompute || !Limits.HasBarrier) {
    const bool IsKnown = Budget == Room;
    Budget = Budget ? std::min(Budget, Room) : Room;
    return !IsKnown;
  }
  KCLC_ASSERT(Limits.RegPerItem &&
              "DX CS must have non-zero value for RegPerItem");
  const unsigned Most = std::min(Room, Limits.RegPerItem);
  Budget = Budget ? std::min(Budget, Most) : Most;
  return true;
}

bool KGPU::setRegBudget(const MachineFunction &MF) {
  KGPUTargetMachine &TM = KGPUTargetMachine::get(MF);
  const Function &F = MF.getFunction();
  LLVM_Language_Type Language = TM.CompileOpts.Language;
  if (KGPUModuleInfo::isModuleDX11Shader(Language))
    return setRegBudgetDX(TM, F, TM.CompileOpts.RegisterFootprint);
  bool IsCL =
      KGPUModuleInfo::isModuleCLKernel(Language, TM.CompileOpts.ShaderType);
  KernelLimits Limits = getLimits(TM, F);
  const bool HasBarrier = Limits.HasBarrier;
  bool LimitCounts =
      IsCL || !workGroupSizeMayNeedReuseGPR(Limits.WorkGroupSize);

  unsigned Default = MaxQuads;
  unsigned &Budget = TM.CompileOpts.RegisterFootprint;
  if (IsCL && TM.get_function_attribute(&F, FuncAcc16Bit) == 1) {
    // Such kernels run in double waves.
    Default = getNumScalarGPRsInHalfMode() / 4;
    if (!Limits.RegPerItem)
      Limits.RegPerItem = Default;
  }
  auto LowerTo = [&](unsigned N) { Budget = std::min(Budget, N); };

  if (Language == Language_GLEX) {
    if (HasBarrier)
      LowerTo(Limits.RegPerItem);
    else if (!Budget)
      Budget = Default;
  } else if (IsCL && !HasBarrier && Limits.RegPerItem &&
             Limits.RegPerItem < Default) {
    // Waves without barriers need not all be resident at once.
    Budget = Budget ? std::min(Budget, Default) : Default;
    return true;
  } else if (Limits.RegPerItem) {
    LowerTo(Limits.RegPerItem);
  }
  if (!Budget) {
    if (!LimitCounts && !HasBarrier)
      Budget = Default;
    else if (LimitCounts || !HasBarrier)
      Budget = Limits.RegPerItem;
  }
  return Budget != Default;
}

//===----------------------------------------------------------------------===//
// One pool or two
//===----------------------------------------------------------------------===//

static bool hasOnlyIndependentKernels(const KGPUTargetMachine &TM,
                                      const Module &M) {
  return all_of(M, [&](const Function &F) {
    if (F.isDeclaration())
      return true;
    if (!isOpenclKernelFunction(F) &&
        F.getName() != "__kstr_preallocRegisterFunc")
      return false;
    std::set<Function *> Callers;
    TM.getAllCallingKernels(F, Callers);
    return Callers.empty() &&
           !TM.get_function_attribute(&F, FuncUsesDeviceEnqueue) &&
           !TM.get_function_attribute(&F, FuncIsEnqueuedBlockInvoker);
  });
}

bool KGPU::tryEnableSinglePool(KGPUTargetMachine &TM, const Module &M) {
  if (TM.getRegFileMode() == RegFile_Undecided) {
    const CompileOptions &Opts = TM.CompileOpts;
    bool IsCL =
        KGPUModuleInfo::isModuleCLKernel(Opts.Language, Opts.ShaderType);
    bool SinglePool =
        Opts.ForceSinglePool ||
        (Opts.EnableSinglePool && (!IsCL || hasOnlyIndependentKernels(TM, M)));
    TM.setRegFileMode(SinglePool ? RegFile_SinglePool : RegFile_Split);
  }
  return TM.getRegFileMode() == RegFile_SinglePool;
}

// Many long vectors of both widths leave gaps that nothing fits into.
static bool hasLongVectorsOfBothWidths(const MachineFunction &MF) {
  const MachineRegisterInfo &MRI = MF.getRegInfo();
  bool HasFull = false, HasHalf = false;
  unsigned NumLong = 0;
  for (unsigned I = 0; I < MRI.getNumVirtRegs(); ++I) {
    Register Reg = Register::index2VirtReg(I);
    if (MRI.def_empty(Reg) || !KGPURI::isGroup(MRI, Reg) ||
        KGPURI::getKind(MRI, Reg) == KGPURI::RegMayVec)
      continue;
    unsigned File = getFile(MRI.getRegClass(Reg));
    KCLC_ASSERT(File != Footprint::NumFiles && "Invalid register class");
    HasFull |= File == Footprint::Full;
    HasHalf |= File == Footprint::Half;
    KGPURI::VectorHint Hint = KGPURI::getVectorHint(MRI, Reg);
    NumLong += Hint.Position == 0 && Hint.getLength() >= 24;
  }
  return HasFull && HasHalf && NumLong > 8;
}

bool KGPU::IsGlobalRAUseSinglePool(const MachineFunction &MF) {
  const KGPUTargetMachine &TM = KGPUTargetMachine::get(MF);
  const CompileOptions &Opts = TM.CompileOpts;
  if (!Opts.EnableSinglePool)
    return false;
  if (TM.getRegFileMode() != RegFile_Split &&
      !getTargetFeatureFlag(KF_HAS_MK5_ISA) &&
      (Opts.ShaderType == Shader_Pixel || Opts.ShaderType == Shader_Kernel) &&
      hasLongVectorsOfBothWidths(MF))
    return false;
  unsigned MaxBlocks = TM.getPreambleLastBlock(MF) ? 4 : 1;
  return MF.size() <= MaxBlocks || Opts.SinglePoolForLargeFunctions;
}
