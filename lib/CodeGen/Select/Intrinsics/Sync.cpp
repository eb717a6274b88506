//===- Sync.cpp - Select barriers and fences ------------------------------===//
//
// Selects barriers and memory fences. A barrier of a work-group waits for its
// other waves, after the accesses that it orders have completed. A fence only
// waits for the accesses of its own wave, to local memory, global memory or
// images.
//
// The instruction for an acquire or release can also depend on the scope: if
// that includes other devices, it can clean or invalidate the data cache. On
// newer chips (KF_ATOMIC_ORDERING_FENCES), an acquire beyond the work-group can
// also invalidate the cache of constants.
//
// Also selects instructions that only wait: `sleep`, and `nop` with a long or a
// short sync.
//
//===----------------------------------------------------------------------===//

#include "CodeGen/Select/Intrinsics/Handlers.h"
#include "IR/Intrinsics/AtomicOrders.h"
#include "IR/Metadata/Marks.h"

using namespace llvm;

/// The value of argument \p N, or \p Strongest if it isn't constant.
static unsigned getConstantOr(const CallInst &I, unsigned N,
                              unsigned Strongest) {
  const auto *C = dyn_cast<ConstantInt>(I.getArgOperand(N));
  return C ? C->getZExtValue() : Strongest;
}

//===----------------------------------------------------------------------===//
// Fences with an order and a scope
//===----------------------------------------------------------------------===//

static unsigned getAtomicFence(AtomicOrdering Order,
                               SynchronizationScope Scope) {
  bool IsAcquire = Order == AtomicOrdering::Acquire;
  bool IsRelease = Order == AtomicOrdering::Release;
  switch (Scope) {
  case MemoryScopeDevice:
    return IsAcquire ? KGPU::FENCEgrgpu : KGPU::FENCEggpu;
  case MemoryScopeWorkGroup:
    return KGPU::FENCEg;
  case MemoryScopeAllSVMDevices:
    return IsAcquire   ? KGPU::DCINVshr
           : IsRelease ? KGPU::DCCLNshr
                       : KGPU::DCFLUshr;
  default:
    return 0;
  }
}

static void KGPUGenerateAtomicFence(KGPUFastISel &S, AtomicOrdering Order,
                                    SynchronizationScope Scope,
                                    bool CleanFirst) {
  unsigned Opcode =
      isStrongerThanMonotonic(Order) ? getAtomicFence(Order, Scope) : 0;
  if (!Opcode)
    return;
  bool InvalidatesConstants =
      getTargetFeatureFlag(KF_ATOMIC_ORDERING_FENCES) &&
      isAcquireOrStronger(Order) &&
      (Scope == MemoryScopeDevice || Scope == MemoryScopeAllSVMDevices);
  if (InvalidatesConstants && CleanFirst) {
    S.emit(KGPU::DCCLNall, {}, Mod::Default);
    S.emit(KGPU::CCINV, {}, Mod::Default);
    S.emit(Opcode, {}, Mod::Default | Mod::DataCacheClean);
    return;
  }
  S.emit(Opcode, {}, Mod::Default);
  if (InvalidatesConstants)
    S.emit(KGPU::CCINV, {}, Mod::Default);
}

//===----------------------------------------------------------------------===//
// Plain fences
//===----------------------------------------------------------------------===//

namespace {
struct FenceOpcodes {
  unsigned Global, Local, Both;

  unsigned get(KGPUFastISel &S, unsigned Flags) const {
    if (Flags == FenceGlobal || S.ScratchLMBaseReg)
      return Global;
    return Flags == FenceLocal ? Local : Both;
  }
};
} // namespace

static const FenceOpcodes Fence = {KGPU::FENCEg, KGPU::FENCEl, KGPU::FENCE};

static FenceOpcodes getSyncOpcodes(unsigned ID) {
  switch (ID) {
  case Intrinsic::kstr_mem_fence:
    return Fence;
  case Intrinsic::kstr_read_mem_fence:
    return {KGPU::FENCEgr, KGPU::FENCElr, KGPU::FENCEr};
  case Intrinsic::kstr_write_mem_fence:
    return {KGPU::FENCEgw, KGPU::FENCElw, KGPU::FENCEw};
  default:
    return {KGPU::BARg, KGPU::BARl, KGPU::BAR};
  }
}

static void KGPUGenerateSyncFence(KGPUFastISel &S, const FenceOpcodes &Opcodes,
                                  unsigned Flags, bool NeedsSync,
                                  bool AllowSplit) {
  uint64_t Mods = Mod::Default;
  if (NeedsSync && getTargetFeatureFlag(KF_FENCE_SYNC_BIT))
    Mods |= Mod::SyncAfter;
  constexpr unsigned Both = FenceLocal | FenceGlobal;
  if (!AllowSplit || (Flags & Both) != Both) {
    S.emit(Opcodes.get(S, Flags), {}, Mods);
    return;
  }
  // With separate fences, local and global accesses complete independently.
  bool LocalFirst = Flags & FenceImage && Opcodes.Both == KGPU::FENCE;
  S.emit(LocalFirst ? Opcodes.Local : Opcodes.Global, {}, Mod::Default);
  S.emit(LocalFirst ? Opcodes.Global : Opcodes.Local, {},
         Flags & FenceImage ? Mods : Mod::Default);
}

void llvm::KGPUSelectFenceHelper(KGPUFastISel &S, SynchronizationScope Scope,
                                 AtomicOrdering Order, unsigned Types,
                                 bool NeedsSync, bool CleanFirst) {
  KCLC_ASSERT(Types && "memory type is expected.");
  constexpr unsigned GroupTypes = MemoryTypeSubgroup | MemoryTypeWorkgroup;
  if (isAcquireOrStronger(Order) && Types & ~GroupTypes &&
      getTargetFeatureFlag(KF_ATOMIC_ORDERING_FENCES)) {
    KGPUGenerateAtomicFence(S, Order, Scope, CleanFirst);
    return;
  }
  unsigned Flags =
      (Types & GroupTypes ? FenceLocal : 0) |
      (Types & (MemoryTypeUniform | MemoryTypeCrossWorkgroup) ? FenceGlobal
                                                              : 0) |
      (Types & MemoryTypeImage ? FenceImage : 0);
  KGPUGenerateSyncFence(S, Fence, Flags, NeedsSync, /*AllowSplit=*/true);
}

void llvm::KGPUSelectFence(KGPUFastISel &S, const FenceInst &I) {
  KGPUSelectFenceHelper(S, KGPU::getSynchScope(I), I.getOrdering(),
                        KGPU::getMemoryTypes(I),
                        I.getMetadata(KGPU::Mark::SyncForGlobalFence));
}

//===----------------------------------------------------------------------===//
// Intrinsics
//===----------------------------------------------------------------------===//

/// Waits for the accesses that have to be complete before a barrier.
static void KGPUGeneratePreSyncFence(KGPUFastISel &S, unsigned Flags,
                                     SynchronizationScope Scope,
                                     bool IsFullFence) {
  bool AtDevice = Scope == MemoryScopeDevice;
  if (!IsFullFence) {
    if (Flags & FenceLocal)
      S.emit(KGPU::NOP, {0}, Mod::Default | Mod::SyncShort);
    if (Flags & FenceGlobal && AtDevice)
      S.emit(KGPU::FENCEggpu, {}, Mod::Default);
    return;
  }
  if (Flags & FenceLocal)
    S.emit(KGPU::FENCEl, {}, Mod::Default);
  // Images are in global memory.
  if (Flags & (FenceGlobal | FenceImage))
    S.emit(KGPU::FENCEg, {}, Mod::Default);
}

bool llvm::KGPUHandleSyncIntrinsic(KGPUFastISel &S, const CallInst &I,
                                   ResultFlags) {
  unsigned ID = getCalledIntrinsic(&I);
  const unsigned Flags = getConstantOr(I, 0, FenceAll);
  auto Scope = FIRST_MEM_SCOPE;
  bool IsBarrier =
      ID == Intrinsic::kstr_barrier || ID == Intrinsic::kgpu_work_group_barrier;
  bool IsSubgroupBarrier = ID == Intrinsic::kgpu_sub_group_barrier;
  if (ID == Intrinsic::kgpu_work_group_barrier || IsSubgroupBarrier)
    Scope = SynchronizationScope(getConstantOr(I, 1, MemoryScopeAllSVMDevices));
  if (IsBarrier) {
    S.GpuTM.Functions.note(*S.FuncInfo.Fn, KGPU::FuncHasBarrier);
    S.GpuTM.HasBarrier = true;
  }
  if (IsSubgroupBarrier)
    S.GpuTM.Functions.note(*S.FuncInfo.Fn, KGPU::FuncUsesWaveOps);

  bool IsFullFence = IsBarrier && S.Program.Shader == Shader_Kernel;
  if (Flags == FenceLocal && S.ScratchLMBaseReg)
    KGPUGeneratePreSyncFence(S, FenceGlobal, MemoryScopeDevice, IsFullFence);
  if (Scope || IsFullFence)
    KGPUGeneratePreSyncFence(S, Flags, Scope, IsFullFence);
  // Even the same wave can read old texels before its writes have arrived.
  if (IsSubgroupBarrier && Flags & FenceImage)
    S.emit(KGPU::FENCEg, {}, Mod::Default);
  if (!IsSubgroupBarrier)
    KGPUGenerateSyncFence(S, getSyncOpcodes(ID), Flags,
                          I.getMetadata(KGPU::Mark::SyncForGlobalFence),
                          /*AllowSplit=*/!IsBarrier);
  if (Scope == MemoryScopeAllSVMDevices && Flags == FenceGlobal)
    S.emit(KGPU::DCFLUshr, {}, Mod::Default);
  return true;
}

bool llvm::KGPUHandleSleepIntrinsic(KGPUFastISel &S, const CallInst &I,
                                    ResultFlags) {
  uint64_t Cycles = getConstantArg(I, 0).getZExtValue();
  KCLC_ASSERT(Cycles <= 512 && "Sleep cycles should be no greater than 512.");
  S.emit(Cycles <= 32 ? KGPU::SLEEPs : KGPU::SLEEPl, {}, Mod::Default);
  return true;
}

bool llvm::KGPUHandleAtomicWorkItemFenceIntrinsic(KGPUFastISel &S,
                                                  const CallInst &I,
                                                  ResultFlags) {
  const unsigned Flags = getConstantOr(I, 0, FenceAll);
  KCLC_ASSERT(Flags <= FenceAll &&
              "Unknown fence val in atomic_work_item_fence");
  const AtomicOrdering Order = KGPU::decodeMemoryOrder(
      getConstantOr(I, 1, unsigned(AtomicOrdering::SequentiallyConsistent)));
  const auto Scope =
      SynchronizationScope(getConstantOr(I, 2, MemoryScopeAllSVMDevices));
  if (Flags & ~FenceLocal || S.ScratchLMBaseReg)
    KGPUGenerateAtomicFence(S, Order, Scope, /*CleanFirst=*/false);
  // Even the same work-item can read old texels before its writes have arrived.
  if (Flags & FenceImage && isStrongerThanMonotonic(Order) &&
      !getAtomicFence(Order, Scope))
    S.emit(KGPU::FENCEg, {}, Mod::Default);
  return true;
}

bool llvm::KGPUSelectNopWithSync(KGPUFastISel &S, const CallInst &I,
                                 ResultFlags) {
  uint64_t Sync = getConstantArg(I, 1).getZExtValue();
  S.emit(KGPU::NOP, {getConstantArg(I, 0).getZExtValue()},
         Mod::Default | (Sync & 1 ? Mod::Sync : 0) |
             (Sync & 2 ? Mod::SyncShort : 0));
  return true;
}
