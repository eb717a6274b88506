//===- Clocks.cpp - Lower reads of clocks ---------------------------------===//
//
// Lowers the intrinsic that returns the time. A program can read the cycle
// counter of its processor or the clock of the device. An instruction reads the
// cycle counter, but some chips have none: there, and for the clock of the
// device, one lane loads the clock from memory, and shares it with the other
// lanes of the wave.
//
//===----------------------------------------------------------------------===//

#include "Chip/ModuleInfo.h"
#include "Chip/TargetFeatures.h"
#include "IR/AddressSpaces.h"
#include "Transforms/Expansion/ExpandedCall.h"

using namespace llvm;
using namespace llvm::KGPU;

/// The runtime passes the address to kernels in a register. For shaders, the
/// driver writes it to the module's metadata, as two words.
static Value *getDeviceClockAddress(ExpandedCall &E) {
  IRBuilder<> &B = E.B;
  auto *Pointer = PointerType::get(B.getInt64Ty(), GLOBAL_ADDR_SPACE);
  const Module &M = *E.getModule();
  if (KGPUModuleInfo::isModuleCLKernel(M))
    return E.call(Intrinsic::kgpu_get_uche_trap_base_reg, None, Pointer);
  const NamedMDNode *Metadata = M.getNamedMetadata("kgpu.device.clock");
  if (!Metadata || !Metadata->getNumOperands() ||
      Metadata->getOperand(0)->getNumOperands() != 2) {
    B.getContext().emitError(&E.Call,
                             "The driver does not say where the device's clock "
                             "is, in kgpu.device.clock");
    return UndefValue::get(Pointer);
  }
  const auto GetWord = [Metadata](unsigned N) {
    return mdconst::extract<ConstantInt>(Metadata->getOperand(0)->getOperand(N))
        ->getZExtValue();
  };
  const DataLayout &DL = M.getDataLayout();
  return B.CreateIntToPtr(ConstantInt::get(DL.getIntPtrType(Pointer),
                                           GetWord(0) | GetWord(1) << 32),
                          Pointer);
}

/// A single lane loads the clock, so that all lanes get the same value.
static Value *readDeviceClock(ExpandedCall &E) {
  IRBuilder<> &B = E.B;
  Type *Clock = B.getInt64Ty();
  UniformWords Shared(E, 2);
  E.emitIf(E.call(Intrinsic::kgpu_getone), [&] {
    Value *Time =
        B.CreateLoad(Clock, getDeviceClockAddress(E), /*isVolatile=*/true);
    const SmallVector<Value *, 2> Words = E.split(Time);
    for (unsigned N = 0; N != Words.size(); ++N)
      Shared.write(N, Words[N]);
  });
  Shared.finish();
  Value *Words[] = {Shared.read(0), Shared.read(1)};
  return E.join(Words, E.B.getInt64Ty());
}

/// Shaders may only need the low word.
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
