//===- VectorCast.cpp - Vectors seen with other elements ------------------===//

#include "IR/Rewrite/VectorCast.h"
#include "llvm/IR/IRBuilder.h"

using namespace llvm;

Value *KGPU::castToVectorOf(Type *Element, Value *Source,
                            Instruction *InsertBefore) {
  unsigned Count = Source->getType()->getPrimitiveSizeInBits() /
                   Element->getPrimitiveSizeInBits();
  return IRBuilder<>(InsertBefore)
      .CreateBitCast(Source, FixedVectorType::get(Element, Count));
}
