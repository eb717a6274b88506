//===- Workload.cpp - Workload of each unit of the GPU --------------------===//

#include "Transforms/Shaders/Workload.h"
#include "Chip/TargetFeatures.h"
#include "IR/AddressSpaces.h"
#include "IR/Intrinsics/ImageAttributes.h"
#include "IR/Intrinsics/InstructionQueries.h"
#include "IR/Intrinsics/IntrinsicOperands.h"
#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "IR/Metadata/Marks.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/IR/Instructions.h"
#include "llvm/Support/CommandLine.h"
#include <cmath>

using namespace llvm;
using namespace llvm::KGPU;

//===----------------------------------------------------------------------===//
// Costs
//===----------------------------------------------------------------------===//

namespace {
/// In the order of KV_BALANCING_COST_0 and the following values.
enum Cost : unsigned {
  // The values index CostOptions and are added to KV_BALANCING_COST_0, so a new cost needs the
  // same position in the enum, the options and the target's values.
  ALU,
  EFU,
  LocalLoad,
  LocalStore,
  ConstantLoad,
  ConstantStore,
  GlobalLoad,
  GlobalStore,
  Sample,
  // Priced apart from Sample, because isLoneSample tells them apart by the instructions around the
  // read.
  LoneSample, ///< The only one in its block, outside of loops.
  Atomic,
  LoadOfKnownImage,
  // Used for explicit derivatives, and added to Sample if a sample computes its gradients
  // implicitly.
  Derivative,
  NumCosts
};
} // namespace

using CostOption = cl::opt<unsigned>;
// Indexed by Cost, so the order must match the enum. The options have no defaults here, since
// get() asks the target for a cost that the command line doesn't set.
static CostOption CostOptions[NumCosts] = {
    CostOption("IBALUCost", cl::desc("ALU cost in intrinsic balancing")),
    CostOption("IBEFUCost", cl::desc("EFU cost in intrinsic balancing")),
    CostOption("IBLMLoadCost",
               cl::desc("Local memory load cost in intrinsic balancing")),
    CostOption("IBLMStoreCost",
               cl::desc("Local memory store cost in intrinsic balancing")),
    CostOption("IBCBLoadCost",
               cl::desc("Constant buffer load cost in intrinsic balancing")),
    CostOption("IBCBStoreCost",
               cl::desc("Constant buffer store cost in intrinsic balancing")),
    CostOption("IBGlobalMemLoadCost",
               cl::desc("Global memory load cost in intrinsic balancing")),
    CostOption("IBGlobalMemStoreCost",
               cl::desc("Global memory store cost in intrinsic balancing")),
    CostOption("IBTPCost",
               cl::desc("Texture instruction cost in intrinsic balancing")),
    CostOption(
        "IBLowLocalityTPCost",
        cl::desc(
            "Low-Lowcality texture instruction cost in intrinsic balancing")),
    CostOption("IBAtomicCost",
               cl::desc("Atomic instruction cost in intrinsic balancing")),
    CostOption(
        "IBLDIBCnstDescOffsetCost",
        cl::desc("LDIB instruction cost if the descriptor offset is constant")),
    CostOption("IBDerivativeCost", cl::desc("derivative instruction cost"))};
static cl::opt<bool>
    IgnoreArithmetic("disableIBALU",
                     cl::desc("Disable balancing involvement for alu"));

// A cost from the command line replaces that of the target. The number of occurrences decides, not
// the value, so that an explicit 0 makes an instruction free.
static float get(Cost C) {
  // Comes first, so that it also overrides IBALUCost. Divisions and elementary functions still
  // count with their EFU part.
  if (C == ALU && IgnoreArithmetic)
    return 0;
  return CostOptions[C].getNumOccurrences()
             ? unsigned(CostOptions[C])
             : getTargetFeatureValue(
                   E_KGPU_VALUE_ID(KV_BALANCING_COST_0 + unsigned(C)));
}

//===----------------------------------------------------------------------===//
// Instructions
//===----------------------------------------------------------------------===//

static Workload estimateArithmetic(const Instruction &I) {
  constexpr unsigned NarrowProduct = 4, Quotient = 10;
  // The number of components has no influence: an operation on a vector costs as much as one on a
  // scalar.
  switch (I.getOpcode()) {
  case Instruction::Mul:
    return {0, 0,
            get(ALU) *
                (I.getType()->getScalarSizeInBits() <= 16 ? NarrowProduct : 1)};
  case Instruction::UDiv:
  case Instruction::SDiv:
  case Instruction::URem:
  case Instruction::SRem:
    // Integer division is charged as a sequence on both units: with an ALU cost of 1 and an EFU
    // cost of 4, this is 10 * 1 + 4 = 14.
    return {0, 0, Quotient * get(ALU) + get(EFU)};
  case Instruction::FDiv:
  case Instruction::FRem:
    return {0, 0, get(EFU)};
  default:
    return {0, 0, get(ALU)};
  }
}

/// Stores cost the same as loads.
static Workload estimateAccess(const Value &Pointer) {
  switch (Pointer.getType()->getPointerAddressSpace()) {
  case CONSTANT_ADDR_SPACE:
    return {get(ConstantLoad), 0, 0};
  case LOCAL_ADDR_SPACE:
    return {get(LocalLoad), 0, 0};
  case UNIFORM_REGISTER_ADDR_SPACE:
    // Uniform registers need neither the memory unit nor the texture unit.
    return {};
  default:
    return {get(GlobalLoad), 0, 0};
  }
}

/// Estimates a load or store of one component. \p Pointer is an operand number.
static Workload estimateComponent(const CallInst &Call, unsigned Pointer) {
  // Loads with this mark are free, whatever their address space.
  return Call.hasMetadata(Mark::ReadOnlyUniformLoad)
             ? Workload()
             : estimateAccess(*Call.getArgOperand(Pointer));
}

// The result depends on the rest of the block: as soon as a second isample is there, neither is a
// lone one. Other texture instructions, such as fsample, don't count. Read itself needn't be an
// isample, since estimateOtherUnit also asks for reads that would become one.
static bool isLoneSample(const CallInst &Read, const LoopInfo &Loops) {
  return !Loops.getLoopFor(Read.getParent()) &&
         none_of(*Read.getParent(), [&](const Instruction &I) {
           return &I != &Read && getIntrinsicID(I) == Intrinsic::kgpu_isample;
         });
}

static Workload estimateCall(const CallInst &Call, const LoopInfo &Loops) {
  // Atomics and elementary functions are recognised by queries, before the switch, so a case for
  // one of them below would have no effect.
  if (isAtomicInstruction(Call))
    return {get(Atomic), 0, 0};
  if (isElementaryFunction(getIntrinsicID(Call)))
    return {0, 0, get(EFU)};
  switch (getIntrinsicID(Call)) {
  // Not an intrinsic, such as a call of another function, whose instructions aren't included.
  case 0:
    return {};
  case Intrinsic::kgpu_interp:
    return {0, 0, get(EFU)};
  case Intrinsic::kgpu_load_uav:
    return {get(isa<ConstantInt>(Call.getArgOperand(load_uav::Slot))
                    ? LoadOfKnownImage
                    : GlobalLoad),
            0, 0};
  case Intrinsic::kgpu_store_uav:
    return {get(GlobalStore), 0, 0};
  // Occupies the memory unit, but at the price of an ALU instruction, so disableIBALU makes it
  // free too.
  case Intrinsic::kgpu_load_readonly_memory:
    return {get(ALU), 0, 0};
  case Intrinsic::kgpu_fldga:
  case Intrinsic::kgpu_ildga:
  case Intrinsic::kgpu_uldga:
    return {get(GlobalLoad), 0, 0};
  case Intrinsic::kgpu_fldlw:
  case Intrinsic::kgpu_ldlw:
  case Intrinsic::kgpu_ldlv:
  case Intrinsic::kgpu_gl_vk_ldlv:
    return {get(LocalLoad), 0, 0};
  case Intrinsic::kgpu_fstga:
  case Intrinsic::kgpu_stga:
    return {get(GlobalStore), 0, 0};
  case Intrinsic::kgpu_fstlw:
  case Intrinsic::kgpu_stlw:
    return {get(LocalStore), 0, 0};
  case Intrinsic::kgpu_fload_component:
  case Intrinsic::kgpu_iload_component:
    return estimateComponent(Call, 0);
  case Intrinsic::kgpu_fstore_component:
  case Intrinsic::kgpu_istore_component:
    // The pointer of a store is operand 1, after the data.
    return estimateComponent(Call, 1);
  case Intrinsic::kgpu_ldc:
  case Intrinsic::kgpu_scalar_ldc:
    // A load with this mark causes no workload of its own.
    return {Call.getMetadata(Mark::PromotedLoad) ? 0 : get(ConstantLoad), 0, 0};
  case Intrinsic::kgpu_isample:
    return {0, get(isLoneSample(Call, Loops) ? LoneSample : Sample), 0};
  case Intrinsic::kgpu_fsample: {
    // Modes up to SampleBias derive the level of detail from implicit gradients, which cost extra:
    // with 4 for Sample and 2 for Derivative, the texture unit gets 6. The mode has to be a
    // constant.
    const bool HasImplicitGradients =
        getConstantArg(Call, fsample::Mode).getZExtValue() <= SampleBias;
    return {0, get(Sample) + (HasImplicitGradients ? get(Derivative) : 0), 0};
  }
  case Intrinsic::kgpu_gather_4x:
  case Intrinsic::kgpu_texture_getsize:
  case Intrinsic::kgpu_texture_getinfo:
  case Intrinsic::kgpu_texture_getbuf:
    return {0, get(Sample), 0};
  case Intrinsic::kgpu_dsx:
  case Intrinsic::kgpu_dsxpp:
  case Intrinsic::kgpu_dsy:
  case Intrinsic::kgpu_dsypp:
  case Intrinsic::kgpu_texture_getlod:
    return {0, get(Derivative), 0};
  // An intrinsic that accesses memory and has no case above counts as 0, so a new one needs a case
  // to have a cost.
  default:
    // Other reads of memory and registers are free.
    return {0, 0, Call.doesNotAccessMemory() ? get(ALU) : 0};
  }
}

static Workload estimate(const Instruction &I, const LoopInfo &Loops) {
  if (const auto *Call = dyn_cast<CallInst>(&I))
    return estimateCall(*Call, Loops);
  // Also takes atomic loads and stores, which are priced by address space. The check below is for
  // other atomic instructions, which have no pointer operand here.
  if (const Value *Pointer = getLoadStorePointerOperand(&I))
    return estimateAccess(*Pointer);
  if (isAtomicInstruction(I))
    return {get(Atomic), 0, 0};
  if (I.isBinaryOp() ||
      isa<CmpInst, SelectInst, PHINode, ShuffleVectorInst, SwitchInst>(I))
    return estimateArithmetic(I);
  // The rest is free, for example casts, address computations and branches without a switch.
  return {};
}

// The weight grows linearly with the depth, not with trip counts: at depth 2, memory counts 1 +
// 0.5 * 2 = 2 times and textures 1.2 times. Arithmetic keeps its weight, so loops shift the
// balance towards memory.
static Workload weigh(Workload W, const Instruction &I, const LoopInfo &Loops) {
  const float Depth = Loops.getLoopDepth(I.getParent());
  return {W.Memory * (1 + 0.5f * Depth), W.Texture * (1 + 0.1f * Depth),
          W.Arithmetic};
}

Workload KGPU::estimateWorkload(const Instruction &I, const LoopInfo &Loops) {
  return weigh(estimate(I, Loops), I, Loops);
}

// Uses the same weights as estimateWorkload, so that the difference of the two results is what the
// move changes for this read. It leaves out that the move can change whether another isample in
// the block is a lone one. An instruction other than isample must be a call, or the cast fails.
Workload KGPU::estimateOtherUnit(const Instruction &I, const LoopInfo &Loops) {
  if (getIntrinsicID(I) == Intrinsic::kgpu_isample)
    return weigh({get(GlobalLoad), 0, 0}, I, Loops);
  return weigh(
      {0, get(isLoneSample(cast<CallInst>(I), Loops) ? LoneSample : Sample), 0},
      I, Loops);
}

// Scales the three workloads to a vector of length 1 and returns its distance from the vector with
// equal parts. Only the proportions matter: {3, 3, 3} gives 0, while {5, 0, 0} and {10, 0, 0} both
// give about 0.92, the maximum if no part is negative.
float Workload::getImbalance() const {
  constexpr float Even = 0.57735026f; // 1 / sqrt(3)
  const float Size =
      std::sqrt(Memory * Memory + Texture * Texture + Arithmetic * Arithmetic);
  // Without any workload, the division below would be 0 / 0, and the NaN would make comparisons of
  // the result false.
  if (Size == 0)
    return 0;
  float Sum = 0;
  for (const float Part : {Memory, Texture, Arithmetic})
    Sum += (Part / Size - Even) * (Part / Size - Even);
  return std::sqrt(Sum);
}
