//===- Clocks.cpp - Counters that programs read ---------------------------===//

#include "Chip/ModuleInfo.h"
#include "Chip/TargetFeatures.h"
#include "IR/AddressSpaces.h"
#include "Transforms/Expansion/ExpandedCall.h"

using namespace llvm;
using namespace llvm::KGPU;

/// Runtimes tell kernels in a register, drivers tell shaders in the module: two
/// words.
static Value *getDeviceClock(ExpandedCall &E) {
  IRBuilder<> &B = E.B;
  auto *Pointer = PointerType::get(B.getInt64Ty(), GLOBAL_ADDR_SPACE);
  const Module &M = *E.getModule();
  if (KGPUModuleInfo::isModuleCLKernel(M))
    return E.call(Intrinsic::kgpu_get_uche_trap_base_reg, None, Pointer);
  const NamedMDNode *Place = M.getNamedMetadata("kgpu.device.clock");
  if (!Place || !Place->getNumOperands() ||
      Place->getOperand(0)->getNumOperands() != 2) {
    B.getContext().emitError(&E.Call,
                             "The driver does not say where the device's clock "
                             "is, in kgpu.device.clock");
    return UndefValue::get(Pointer);
  }
  const auto GetWord = [Place](unsigned N) {
    return mdconst::extract<ConstantInt>(Place->getOperand(0)->getOperand(N))
        ->getZExtValue();
  };
  const DataLayout &DL = M.getDataLayout();
  return B.CreateIntToPtr(ConstantInt::get(DL.getIntPtrType(Pointer),
                                           GetWord(0) | GetWord(1) << 32),
                          Pointer);
}

/// One for the device, in memory. One lane reads it for all, so that they
/// agree.
static Value *readDeviceClock(ExpandedCall &E) {
  IRBuilder<> &B = E.B;
  Type *Clock = B.getInt64Ty();
  SharedWords Shared(E, 2);
  E.runWhere(E.call(Intrinsic::kgpu_getone), [&] {
    Value *Time = B.CreateLoad(Clock, getDeviceClock(E), /*isVolatile=*/true);
    const SmallVector<Value *, 2> Words = E.split(Time);
    for (unsigned N = 0; N != Words.size(); ++N)
      Shared.write(N, Words[N]);
  });
  Shared.finish();
  Value *Words[] = {Shared.read(0), Shared.read(1)};
  return E.join(Words, E.B.getInt64Ty());
}

/// Shaders may take the lower word alone.
static Value *toResult(ExpandedCall &E, Value *Time) {
  Type *T = E.Call.getType();
  IRBuilder<> &B = E.B;
  return T->getPrimitiveSizeInBits() == 64
             ? B.CreateBitCast(Time, T)
             : B.CreateTrunc(B.CreateBitCast(Time, B.getInt64Ty()), T);
}

static Value *lowerClock(ExpandedCall &E) {
  enum { OfDevice = 1 };
  if (!cast<ConstantInt>(E.arg(0))->equalsInt(OfDevice) &&
      getTargetFeatureFlag(KF_SHADER_CLOCK))
    return toResult(E, E.call(Intrinsic::kgpu_get_cycle));
  return toResult(E, readDeviceClock(E));
}

ArrayRef<LoweringRow> KGPU::getClockLowerings() {
  static constexpr LoweringRow Rows[] = {
      {Intrinsic::kgpu_read_shader_clock, lowerClock},
  };
  return Rows;
}
