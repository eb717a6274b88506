//===- BiasedBases.cpp - Base addresses below kernel buffers --------------===//

#include "IR/Metadata/BiasedBases.h"
#include "llvm/IR/Function.h"
#include "llvm/IR/GlobalVariable.h"
#include "llvm/IR/PatternMatch.h"

using namespace llvm;
using namespace llvm::PatternMatch;

/// Metadata of a kernel: for each such argument its index, followed by the
/// globals of the constant registers.
static constexpr char Key[] = "kgpu.far.starts";

Value *KGPU::createBiasedBase(Value &Buffer, IRBuilderBase &B) {
  return B.CreateSub(B.CreatePtrToInt(&Buffer, B.getInt64Ty()),
                     B.getInt64(MaxNegativeOffset));
}

const Argument *KGPU::getBiasedBuffer(const Value &V) {
  Value *Buffer;
  return match(&V, m_Sub(m_PtrToInt(m_Value(Buffer)),
                         m_SpecificInt(MaxNegativeOffset))) &&
                 V.getType()->isIntegerTy(64)
             ? dyn_cast<Argument>(Buffer)
             : nullptr;
}

void KGPU::setBiasedBaseRegisters(const Argument &Buffer,
                                  ArrayRef<GlobalVariable *> Words) {
  auto &F = const_cast<Function &>(*Buffer.getParent());
  SmallVector<Metadata *, 4> Entries, Entry;
  if (const MDNode *Old = F.getMetadata(Key))
    Entries.append(Old->op_begin(), Old->op_end());
  Entry.push_back(ConstantAsMetadata::get(
      ConstantInt::get(Type::getInt32Ty(F.getContext()), Buffer.getArgNo())));
  for (GlobalVariable *Word : Words)
    Entry.push_back(ValueAsMetadata::get(Word));
  Entries.push_back(MDNode::get(F.getContext(), Entry));
  F.setMetadata(Key, MDNode::get(F.getContext(), Entries));
}

SmallVector<GlobalVariable *, 2>
KGPU::getBiasedBaseRegisters(const Argument &Buffer) {
  SmallVector<GlobalVariable *, 2> Words;
  const MDNode *Entries = Buffer.getParent()->getMetadata(Key);
  if (!Entries)
    return Words;
  for (const Metadata *Entry : Entries->operands()) {
    const auto &Fields = *cast<MDNode>(Entry);
    if (mdconst::extract<ConstantInt>(Fields.getOperand(0))->getZExtValue() !=
        Buffer.getArgNo())
      continue;
    for (const MDOperand &Word : drop_begin(Fields.operands()))
      Words.push_back(mdconst::extract<GlobalVariable>(Word));
  }
  return Words;
}
