//===- RegisterBudget.cpp - Limits of register allocation -----------------===//

#include "CodeGen/Target/Registers/RegisterBudget.h"
#include "Chip/TargetFeatures.h"
#include "IR/KernelQueries.h"
#include "Support/Recovery.h"

using namespace llvm;
using namespace llvm::KGPU;

//===----------------------------------------------------------------------===//
// Register budget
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

/// Returns how many vec4 registers each work-item of \p F can have with the
/// required work-group size, or 0 if there is no limit.
static unsigned getRegPerItem(const KGPUTargetMachine &TM, const Function &F) {
  const unsigned Registers =
      TM.Functions.get_function_attribute(&F, FuncRegPerItem);
  const unsigned Size =
      TM.Functions.get_function_attribute(&F, FuncWorkGroupSize);
  // The last wave occupies as many registers as the others, even if it has
  // fewer lanes.
  if (const WaveSizeMode Mode = TM.CompileOpts.SubGroupWaves; Mode && Registers)
    return std::min(Registers, workGroupSizeMayNeedReuseGPR(Size)
                                   ? getGPRLimitWithReuse(Mode)
                                   : getGPRLimitInWaves(Size, Mode));
  if (!Registers || !isOpenclKernelFunction(F) ||
      getTargetFeatureFlag(KF_SUBGROUP_SIZE_IS_WAVE_SIZE))
    return Registers;
  // If the limit of resident waves is too low for single waves, the work-group
  // needs double ones.
  const unsigned Waves = getSubgroupLimit(TM, F);
  return Waves && Waves * getNumFibersInWave(Wavesize_Single) < Size
             ? std::min(Registers, getGPRLimitInWaves(Size, Wavesize_Double))
             : Registers;
}

// Returns the limits of a kernel, or for a called function the strictest limits
// of all kernels that reach it.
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
    // Kernels without barriers can run with any number of registers.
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

/// The wave size of a DirectX shader is already known, and with it the number
/// of registers for each work-item.
static void setRegBudgetDX(const KGPUTargetMachine &TM, const Function &F,
                           unsigned &Budget) {
  const CompileOptions &Opts = TM.CompileOpts;
  if (!Budget)
    Budget = getMaxFootprint(getDefaultWaveSizeDX(Opts.Program.Shader));
  Budget = std::min(Budget, getMaxFootprint(TM.getWaveSizeMode()));
  const KernelLimits Limits = getLimits(TM, F);
  if (!Opts.Program.isCompute() || !Limits.HasBarrier)
    return;
  KCLC_ASSERT(Limits.RegPerItem &&
              "DX CS must have non-zero value for RegPerItem");
  Budget = std::min(Budget, Limits.RegPerItem);
}

bool KGPU::isLimitedByWorkGroup(const MachineFunction &MF) {
  const KGPUTargetMachine &TM = KGPUTargetMachine::get(MF);
  if (!TM.CompileOpts.Program.isComputeShader())
    return false;
  const KernelLimits Limits = getLimits(TM, MF.getFunction());
  return Limits.HasBarrier && Limits.RegPerItem;
}

unsigned KGPU::getMaxQuadsWithoutReuse(const MachineFunction &MF) {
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

bool KGPU::needsRegisterReuse(const MachineFunction &MF) {
  const unsigned Own = getMaxQuadsWithoutReuse(MF);
  if (!Own)
    return false;
  const KGPUTargetMachine &TM = KGPUTargetMachine::get(MF);
  const auto GetEnd = [&](const TargetRegisterClass &RC) {
    return KGPURegisterInfo::getGPRFootPrint(MF, &RC);
  };
  // The stack pointer is in a register after all others, which isn't an operand
  // yet.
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
  bool IsLimited = IsCL || !workGroupSizeMayNeedReuseGPR(Limits.WorkGroupSize);

  unsigned Default = MaxQuads;
  if (IsCL && TM.Functions.get_function_attribute(&F, FuncAcc16Bit) == 1) {
    // Such kernels run in double waves.
    Default = getNumScalarGPRsInHalfMode() / 4;
    if (!Limits.RegPerItem)
      Limits.RegPerItem = Default;
  }
  auto LowerTo = [&](unsigned N) { Budget = std::min(Budget, N); };

  // Barriers only limit the registers of work-groups, which hull and geometry
  // shaders don't have.
  if (Program.isGLEX() && !HasBarrier) {
    if (!Budget)
      Budget = Default;
  } else if (IsCL && !HasBarrier && Limits.RegPerItem &&
             Limits.RegPerItem < Default) {
    // Without barriers the waves of a work-group needn't be resident together.
    Budget = Budget ? std::min(Budget, Default) : Default;
    return;
  } else if (Limits.RegPerItem) {
    LowerTo(Limits.RegPerItem);
  }
  if (!Budget)
    Budget = IsLimited || HasBarrier ? Limits.RegPerItem : Default;
}

//===----------------------------------------------------------------------===//
// Single or split register pools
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
