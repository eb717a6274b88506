//===- RegisterBudget.cpp - How many registers a module may use -----------===//

#include "CodeGen/Target/Registers/RegisterBudget.h"
#include "Chip/TargetFeatures.h"
#include "IR/KernelQueries.h"
#include "Support/Recovery.h"

using namespace llvm;
using namespace llvm::KGPU;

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

unsigned KGPU::getSubgroupLimit(const KGPUTargetMachine &TM,
                                const Function &Kernel) {
  const KGPUWorkarounds &Workarounds = getTargetFeatures().getWorkarounds();
  const unsigned Limit =
      TM.Functions.get_function_attribute(&Kernel, FuncMaxConcurrentSubgroups);
  if ((Workarounds.EightSubgroupsMk4() || Workarounds.EightSubgroupsMk5()) &&
      TM.Functions.get_function_attribute(&Kernel, FuncUsesLocalAtomics) &&
      (Limit == 0 || Limit > 8))
    return 8;
  return Limit;
}

/// What the required work-group size of \p F leaves to each work-item.
static unsigned getRegPerItem(const KGPUTargetMachine &TM, const Function &F) {
  const unsigned Registers =
      TM.Functions.get_function_attribute(&F, FuncRegPerItem);
  const unsigned Size =
      TM.Functions.get_function_attribute(&F, FuncWorkGroupSize);
  // The last wave takes as many as the others, however few lanes it has.
  if (const WaveSizeMode Mode = TM.CompileOpts.SubGroupWaves; Mode && Registers)
    return std::min(Registers, workGroupSizeMayNeedReuseGPR(Size)
                                   ? getGPRLimitInTurns(Mode)
                                   : getGPRLimitInWaves(Size, Mode));
  if (!Registers || !isOpenclKernelFunction(F) ||
      getTargetFeatureFlag(KF_SUBGROUP_SIZE_IS_WAVE_SIZE))
    return Registers;
  // If too few small waves may run at a time, the group needs big ones.
  const unsigned Waves = getSubgroupLimit(TM, F);
  return Waves && Waves * getNumFibersInWave(Wavesize_Single) < Size
             ? std::min(Registers, getGPRLimitInWaves(Size, Wavesize_Double))
             : Registers;
}

// A called function has to suit all kernels that reach it.
static KernelLimits getLimits(const KGPUTargetMachine &TM, const Function &F) {
  auto Get = [&](const Function &G) {
    return KernelLimits{
        getRegPerItem(TM, G),
        unsigned(TM.Functions.get_function_attribute(&G, FuncWorkGroupSize)),
        TM.Functions.get_function_attribute(&G, FuncHasBarrier) != 0};
  };
  KernelLimits Limits = Get(F);
  if (isOpenclKernelFunction(F))
    return Limits;
  std::set<Function *> Kernels;
  TM.Functions.getAllCallingKernels(F, Kernels);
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

WaveSizeMode KGPU::getDefaultWaveSizeDX(LLVM_Shader_Type Type) {
  return Type == Shader_Pixel || Type == Shader_Kernel ? Wavesize_Double
                                                       : Wavesize_Single;
}

/// DirectX shaders have chosen their wave size by now, and with it what room
/// each work-item has.
static void setRegBudgetDX(const KGPUTargetMachine &TM, const Function &F,
                           unsigned &Budget) {
  const CompileOptions &Opts = TM.CompileOpts;
  if (!Budget)
    Budget = getRegisterRoom(getDefaultWaveSizeDX(Opts.Program.Shader));
  Budget = std::min(Budget, getRegisterRoom(TM.getWaveSizeMode()));
  const KernelLimits Limits = getLimits(TM, F);
  if (!Opts.Program.isCompute() || !Limits.HasBarrier)
    return;
  KCLC_ASSERT(Limits.RegPerItem &&
              "DX CS must have non-zero value for RegPerItem");
  Budget = std::min(Budget, Limits.RegPerItem);
}

bool KGPU::isLimitedByGroup(const MachineFunction &MF) {
  const KGPUTargetMachine &TM = KGPUTargetMachine::get(MF);
  if (!TM.CompileOpts.Program.isComputeShader())
    return false;
  const KernelLimits Limits = getLimits(TM, MF.getFunction());
  return Limits.HasBarrier && Limits.RegPerItem;
}

unsigned KGPU::getOwnRegisters(const MachineFunction &MF) {
  const KGPUTargetMachine &TM = KGPUTargetMachine::get(MF);
  if (!TM.CompileOpts.Program.isComputeShader())
    return 0;
  const auto [RegPerItem, Size, HasBarrier] = getLimits(TM, MF.getFunction());
  if (!HasBarrier || !workGroupSizeMayNeedReuseGPR(Size))
    return 0;
  const WaveSizeMode Mode = TM.CompileOpts.SubGroupWaves;
  return Mode ? getGPRLimitInWaves(Size, Mode)
              : getThreadGPRLimit(Size, /*AllowReuse=*/false);
}

bool KGPU::takesTurns(const MachineFunction &MF) {
  const unsigned Own = getOwnRegisters(MF);
  if (!Own)
    return false;
  const KGPUTargetMachine &TM = KGPUTargetMachine::get(MF);
  const auto GetEnd = [&](const TargetRegisterClass &RC) {
    return KGPURegisterInfo::getGPRFootPrint(MF, &RC);
  };
  // The code doesn't name the stack pointer, which lies above the others.
  const unsigned StackPointer = TM.Functions.get_function_attribute(
                     &MF.getFunction(), FuncStackPtrReg),
                 Full = std::max({TM.FullInUse, GetEnd(FullRCRegClass),
                                  StackPointer ? StackPointer - R0_0 + 1 : 0}),
                 Half = std::max(TM.HalfInUse, GetEnd(HalfRCRegClass));
  const unsigned FullQuads = divideCeil(Full, 4),
                 HalfQuads = divideCeil(Half, 8);
  return Own < (TM.getRegFileMode() == RegFile_SinglePool
                    ? std::max(FullQuads, HalfQuads)
                    : FullQuads + HalfQuads);
}

void KGPU::setRegBudget(const MachineFunction &MF, unsigned &Budget) {
  const KGPUTargetMachine &TM = KGPUTargetMachine::get(MF);
  const Function &F = MF.getFunction();
  const ProgramKind &Program = TM.CompileOpts.Program;
  if (Program.isDX11())
    return setRegBudgetDX(TM, F, Budget);
  const bool IsCL = Program.isKernel();
  KernelLimits Limits = getLimits(TM, F);
  const bool HasBarrier = Limits.HasBarrier;
  bool LimitCounts =
      IsCL || !workGroupSizeMayNeedReuseGPR(Limits.WorkGroupSize);

  unsigned Default = MaxQuads;
  if (IsCL && TM.Functions.get_function_attribute(&F, FuncAcc16Bit) == 1) {
    // Such kernels run in double waves.
    Default = getNumScalarGPRsInHalfMode() / 4;
    if (!Limits.RegPerItem)
      Limits.RegPerItem = Default;
  }
  auto LowerTo = [&](unsigned N) { Budget = std::min(Budget, N); };

  if (Program.isGLEX()) {
    if (HasBarrier)
      LowerTo(Limits.RegPerItem);
    else if (!Budget)
      Budget = Default;
  } else if (IsCL && !HasBarrier && Limits.RegPerItem &&
             Limits.RegPerItem < Default) {
    // Waves without barriers need not all be resident at once.
    Budget = Budget ? std::min(Budget, Default) : Default;
    return;
  } else if (Limits.RegPerItem) {
    LowerTo(Limits.RegPerItem);
  }
  if (!Budget)
    Budget = LimitCounts || HasBarrier ? Limits.RegPerItem : Default;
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
    TM.Functions.getAllCallingKernels(F, Callers);
    return Callers.empty() &&
           !TM.Functions.get_function_attribute(&F, FuncUsesDeviceEnqueue) &&
           !TM.Functions.get_function_attribute(&F, FuncIsEnqueuedBlockInvoker);
  });
}

bool KGPU::tryEnableSinglePool(KGPUTargetMachine &TM, const Module &M) {
  if (TM.getRegFileMode() == RegFile_Undecided) {
    const CompileOptions &Opts = TM.CompileOpts;
    bool SinglePool =
        Opts.ForceSinglePool ||
        (Opts.EnableSinglePool &&
         (!Opts.Program.isKernel() || hasOnlyIndependentKernels(TM, M)));
    TM.setRegFileMode(SinglePool ? RegFile_SinglePool : RegFile_Split);
  }
  return TM.getRegFileMode() == RegFile_SinglePool;
}
