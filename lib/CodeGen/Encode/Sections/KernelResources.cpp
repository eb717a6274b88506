//===- KernelResources.cpp - Compute the occupancy of kernels -------------===//

#include "CodeGen/Encode/Sections/KernelResources.h"
#include "Chip/TargetFeatures.h"
#include "CodeGen/Encode/EncodeContext.h"
#include "CodeGen/Target/Registers/RegisterBudget.h"
#include "IR/AttributeWord.h"
#include "IR/KernelQueries.h"
#include "llvm/CodeGen/MachineModuleInfo.h"
#include "llvm/Support/MathExtras.h"

using namespace llvm;
using namespace llvm::KGPU;

/// Whether single waves allow work-groups as large as double ones.
static bool canKeepGroupSize(unsigned Footprint, unsigned Limit) {
  constexpr unsigned MaxWorkGroupSize = 1024;
  const auto GetItems = [&](WaveSizeMode Mode) {
    const unsigned Waves = getNumWaves(Footprint, Mode);
    return getNumFibersInWave(Mode) * (Limit ? std::min(Waves, Limit) : Waves);
  };
  return GetItems(Wavesize_Single) >=
         std::min(MaxWorkGroupSize, GetItems(Wavesize_Double));
}

/// Whether all waves of the required work-group size can be resident at once,
/// if \p Kernel has barriers.
static bool canFitWorkGroup(const KGPUEncodeContext &Context,
                            const Function &Kernel, unsigned Footprint,
                            WaveSizeMode Mode) {
  const FunctionAttributes &Functions = Context.TM.Functions;
  if (!Functions.get_function_attribute(&Kernel, FuncHasBarrier))
    return true;
  const unsigned Limit = getSubgroupLimit(Context.TM, Kernel);
  const unsigned Waves = getNumWaves(Footprint, Mode);
  return divideCeil(
             Functions.get_function_attribute(&Kernel, FuncWorkGroupSize),
             getNumFibersInWave(Mode)) <=
         (Limit ? std::min(Waves, Limit) : Waves);
}

/// Selects single or double waves by the instruction mix and the register
/// footprint.
static unsigned selectInstancesPerThread(const KGPUEncodeContext &Context,
                                         const Function &Kernel, unsigned Full,
                                         unsigned Half) {
  const KGPUTargetMachine &TM = Context.TM;
  const unsigned Budget = getTargetFeatureValue(KV_INSTANCES_REGISTER_BUDGET);
  const unsigned MaxWaves = getTargetFeatureValue(KV_WAVE_SLOTS);
  const uint64_t ALU =
      TM.Functions.get_function_attribute(&Kernel, FuncMixCountAlu);
  const uint64_t Flow =
      TM.Functions.get_function_attribute(&Kernel, FuncMixCountFlow);
  const uint64_t Memory =
      TM.Functions.get_function_attribute(&Kernel, FuncMixCountLoadStore);

  const std::array<uint32_t, 3> Size = TM.Kernels.get_reqd_work_group_size(
      *Context.MMI.getMachineFunction(Kernel));
  const unsigned Items = Size[0] * Size[1] * Size[2];
  if (Items >= 1 && Items <= 127)
    return 8;
  const unsigned HalfFootprint = Half + 2 * Full;
  const unsigned Waves = (HalfFootprint ? Budget / HalfFootprint : MaxWaves) *
                         getTargetFeatureValue(KV_SHADER_PROCESSORS);
  const uint64_t All = ALU + Flow + Memory;
  if (Waves < 7)
    return 8;
  if (!canKeepGroupSize(Full + (Half + 1) / 2,
                        getSubgroupLimit(Context.TM, Kernel)))
    return 16;
  if (6 * Flow > ALU && All * 0.14 < Memory)
    return 8;
  if (getTargetFeatureFlag(KF_INSTANCES_TEXTURE_RULE) && Waves <= 10 &&
      80 * Memory > All)
    return 8;
  return 16;
}

static unsigned getInstancesPerThread(const KGPUEncodeContext &Context,
                                      const Function &Kernel,
                                      const KGPUKernelResources &R) {
  const unsigned Footprint = R.FullRegs + (R.HalfRegs + 1) / 2;
  if (getTargetFeatureFlag(KF_SUBGROUP_SIZE_IS_WAVE_SIZE) ||
      getTargetFeatureValue(KV_MAX_GPR_FOOTPRINT) < 2 * Footprint)
    return 8;
  if (!canFitWorkGroup(Context, Kernel, Footprint, Wavesize_Single))
    return 16;
  const AttributeWord::Acc16Mode Mode = getAttributeWord(Kernel).getAcc16Mode();
  // Both processors execute the same number of waves of a group: 384 work-items
  // take six single waves, but four double ones.
  if (Mode != AttributeWord::Acc16On &&
      !canFitWorkGroup(Context, Kernel, Footprint, Wavesize_Double))
    return 8;
  if (R.HasPrivateMemoryPerWave)
    return 16;
  switch (Mode) {
  case AttributeWord::Acc16Open:
    return selectInstancesPerThread(Context, Kernel, R.FullRegs, R.HalfRegs);
  case AttributeWord::Acc16On:
    return 16;
  default:
    return 8;
  }
}

/// A kernel may limit the number of its resident waves. The hardware has no
/// such limit, so this increases the register footprint until no more waves
/// fit.
static void limitSubgroups(const KGPUEncodeContext &Context,
                           const Function &Kernel, KGPUKernelResources &R,
                           WaveSizeMode Mode) {
  constexpr unsigned MaxFootprint = 48;
  const unsigned Limit = getSubgroupLimit(Context.TM, Kernel);
  if (Limit == 0 || Limit >= R.MaxConcurrentSubgroups)
    return;

  const unsigned Footprint = R.FullRegs + (R.HalfRegs + 1) / 2;
  const unsigned WavesPerUnit =
      Limit / getTargetFeatureValue(KV_SHADER_PROCESSORS);
  const unsigned Budget = getTargetFeatureValue(KV_MAX_GPR_FOOTPRINT) /
                          (Mode == Wavesize_Double ? 2 : 1);
  unsigned Needed = WavesPerUnit ? Budget / WavesPerUnit : 0;
  // The quotient is rounded down, and may have room for more waves.
  Needed += getNumWaves(Needed, Mode) > Limit;
  if (!WavesPerUnit || Needed > MaxFootprint) {
    Kernel.getContext().emitError(
        "Kernel '" + Kernel.getName() +
        "': Max concurrent subgroups value is too low for this arch and "
        "wavesize combination");
    return;
  }
  KCLC_ASSERT(Needed >= Footprint && "Cannot achieve target number of waves by "
                                     "increasing footprint");
  R.FullRegs += Needed - Footprint;
  R.MaxConcurrentSubgroups = getNumWaves(Needed, Mode);
  KCLC_ASSERT(R.MaxConcurrentSubgroups <= Limit &&
              "Inconsistent number of waves calculation in compiler BE");
}

KGPUKernelResources llvm::getKernelResources(const KGPUEncodeContext &Context,
                                             const Function &Kernel) {
  const KGPUTargetMachine &TM = Context.TM;
  // Kernel records have no fields for the registers of two pools.
  KCLC_ASSERT(!Context.hasSplitPools() && "no pgpr for OCL!");
  const bool Yields =
      TM.Functions.get_function_attribute(&Kernel, FuncHasYield);
  KGPURegisterFootprint Total;
  auto Add = [&](const Function *F) {
    auto It = Context.FunctionNeeds.find(F);
    if (It != Context.FunctionNeeds.end())
      Total.merge(It->second.Registers);
  };
  Add(&Kernel);
  for_each(TM.Functions.getReachedFunctions(Kernel), Add);
  if (Yields)
    for (const auto &Entry : Context.FunctionNeeds)
      if (isYieldHandler(*Entry.first) &&
          !TM.Functions.doesCallerExist(*Entry.first, &Kernel))
        Add(Entry.first);

  KGPUKernelResources R = {};
  R.FullRegs = Total.Full.registers();
  R.HalfRegs = Total.Half.registers();
  R.HasPrivateMemoryPerWave =
      TM.Functions.get_function_attribute(&Kernel, FuncPrivMemLayout) !=
      PrivMem_PerFiber;
  if (Context.hasSinglePool()) {
    R.FullRegs = std::max(R.FullRegs, (R.HalfRegs + 1) / 2);
    R.HalfRegs = 0;
  }
  R.InstancesPerThread = getInstancesPerThread(Context, Kernel, R);
  // On chips with double waves, only these support the per-wave layout.
  if (R.InstancesPerThread == 8 &&
      !getTargetFeatureFlag(KF_SUBGROUP_SIZE_IS_WAVE_SIZE))
    R.HasPrivateMemoryPerWave = false;
  const WaveSizeMode Mode =
      R.InstancesPerThread == 8 ? Wavesize_Single : Wavesize_Double;
  R.MaxConcurrentSubgroups =
      getNumWaves(R.FullRegs + (R.HalfRegs + 1) / 2, Mode);
  limitSubgroups(Context, Kernel, R, Mode);
  KCLC_ASSERT(R.MaxConcurrentSubgroups && "NumWaves cannot be 0");

  if (!canFitWorkGroup(Context, Kernel, R.FullRegs + (R.HalfRegs + 1) / 2,
                       Mode))
    Kernel.getContext().emitError(
        "Kernel '" + Kernel.getName() + "' requires work-groups of " +
        Twine(TM.Functions.get_function_attribute(&Kernel, FuncWorkGroupSize)) +
        " work-items, but there is only room for " +
        Twine(R.MaxConcurrentSubgroups * getNumFibersInWave(Mode)));
  return R;
}
