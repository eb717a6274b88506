//===- SCEVSizes.cpp - Estimate the size of SCEVs -------------------------===//

#include "IR/SCEVSizes.h"
#include "llvm/IR/Instructions.h"
#include "llvm/Support/MathExtras.h"

using namespace llvm;
using namespace KGPU;

uint64_t SCEVSizes::get(const Value *V) const {
  return isa<Constant>(V) ? 0 : std::max<uint64_t>(Counts.lookup(V), 1);
}

uint64_t SCEVSizes::count(const Instruction &I) {
  uint64_t Count = 1;
  switch (I.getOpcode()) {
  case Instruction::Add:
  case Instruction::Sub:
  case Instruction::GetElementPtr:
  case Instruction::Mul: // SCEV distributes products over sums.
  case Instruction::Shl:
    Count = 0;
    for (const Value *Operand : I.operand_values())
      Count = SaturatingAdd(Count, get(Operand));
    break;
  case Instruction::URem: // x - x / y * y
    Count = SaturatingAdd<uint64_t>(get(I.getOperand(0)), 1);
    break;
  case Instruction::Trunc:
  case Instruction::ZExt:
  case Instruction::SExt:
  case Instruction::PHI: // The longest operand.
    for (const Value *Incoming : I.operand_values())
      Count = std::max(Count, get(Incoming));
  }
  if (Count > 1)
    Counts[&I] = Count;
  return Count;
}
