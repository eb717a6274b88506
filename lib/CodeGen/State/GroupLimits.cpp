//===- GroupLimits.cpp - Registers that the largest work-group leaves -----===//

#include "CodeGen/State/GroupLimits.h"
#include "Chip/Occupancy.h"
#include "Chip/ProgramKind.h"
#include "IR/GroupSize.h"
#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "llvm/IR/Module.h"

using namespace llvm;

bool KGPU::hasBarrier(const Module &M) {
  return isIntrinsicCalled(M, Intrinsic::kstr_barrier) ||
         isIntrinsicCalled(M, Intrinsic::kgpu_work_group_barrier);
}

unsigned KGPU::getLeastRegisters(const Module &M, unsigned Budget) {
  unsigned Least = Budget ? std::min(Budget, MaxQuads) : MaxQuads;
  if (!hasBarrier(M))
    return Least;
  for (const Function &F : M)
    if (const Optional<unsigned> Size = getRequiredGroupSize(F))
      if (const unsigned Limit = getThreadGPRLimit(*Size, /*AllowReuse=*/false))
        Least = std::min(Least, Limit);
  return Least;
}

/// The number in the first operand of a list; 1 if there is none.
static unsigned getFirstNumber(const Module &M, StringRef List) {
  const NamedMDNode *Nodes = M.getNamedMetadata(List);
  if (!Nodes || !Nodes->getNumOperands() ||
      !Nodes->getOperand(0)->getNumOperands())
    return 1;
  const auto *Number = mdconst::dyn_extract_or_null<ConstantInt>(
      Nodes->getOperand(0)->getOperand(0));
  return Number ? Number->getZExtValue() : 1;
}

/// What the driver writes about a shader that its own code surrounds; 0 if it
/// doesn't say.
static unsigned getNumJoined(const Module &M) {
  const GlobalVariable *Info =
      M.getNamedMetadata("kgpu_gluecode")
          ? M.getGlobalVariable("__kstr_DXMetaInfo", /*AllowInternal=*/true)
          : nullptr;
  constexpr unsigned Word = 1;
  const auto *Number =
      Info && Info->hasInitializer()
          ? dyn_cast_or_null<ConstantInt>(
                Info->getInitializer()->getAggregateElement(Word))
          : nullptr;
  return Number ? Number->getZExtValue() : 0;
}

/// Some shaders share the registers with copies of themselves; 0 for others.
static unsigned getNumCopies(const Module &M) {
  switch (ProgramKind(M).Shader) {
  case Shader_Geometry:
  case Shader_Hull:
    return getFirstNumber(M, "kgpu.previous.vertex.size");
  case Shader_Vertex:
  case Shader_Domain:
    return getNumJoined(M);
  default:
    return 0;
  }
}

unsigned KGPU::getRegistersOfCopies(const Module &M) {
  // No shader does with fewer.
  constexpr unsigned ForAll = 256, Least = 8;
  const unsigned Copies = getNumCopies(M);
  const unsigned Each = Copies ? std::max(ForAll / Copies, Least) : MaxQuads;
  return Each < MaxQuads ? Each : 0;
}
