//===- ExpandedCall.cpp - Lower an intrinsic call to simpler code ---------===//

#include "Transforms/Expansion/ExpandedCall.h"
#include "IR/AddressSpaces.h"
#include "llvm/Transforms/Utils/BasicBlockUtils.h"

using namespace llvm;
using namespace llvm::KGPU;

void ExpandedCall::emitIf(Value *Condition, function_ref<void()> Build) {
  B.SetInsertPoint(
      SplitBlockAndInsertIfThen(Condition, &Call, /*Unreachable=*/false));
  Build();
  B.SetInsertPoint(&Call);
}

UniformWords::UniformWords(ExpandedCall &E, unsigned Count) : E(E) {
  enum { UniformRegisters = 2 };
  IRBuilder<> &B = E.B;
  for (unsigned N = 0; N != Count; ++N)
    Registers.push_back(
        E.call(Intrinsic::kgpu_alloc_temp_regs,
               {B.getInt32(UniformRegisters), B.getInt32(1), B.getInt64(0)},
               PointerType::get(B.getInt32Ty(), UNIFORM_REGISTER_ADDR_SPACE)));
}

void UniformWords::write(unsigned N, Value *Word) {
  E.call(Intrinsic::kgpu_iwrite_temp_regs,
         {Registers[N], Word, E.B.getInt32(0), E.B.getInt32(1)},
         {Registers[N]->getType(), Word->getType()});
}

void UniformWords::finish() {
  enum { LocalFence = 1, SubGroupScope = 5 };
  E.call(Intrinsic::kgpu_sub_group_barrier,
         {E.B.getInt32(LocalFence), E.B.getInt32(SubGroupScope)});
}

Value *UniformWords::read(unsigned N) {
  return E.call(Intrinsic::kgpu_iread_temp_regs,
                {Registers[N], E.B.getInt32(0), E.B.getInt32(1)},
                {E.B.getInt32Ty(), Registers[N]->getType()});
}
