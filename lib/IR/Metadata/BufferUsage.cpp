//===- BufferUsage.cpp - Constant buffers that a shader reads -------------===//

#include "IR/Metadata/BufferUsage.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/Module.h"

using namespace llvm;
using namespace llvm::KGPU;

static MDNode *makeNode(LLVMContext &Context, const BufferUsage &Usage) {
  const uint32_t Words[] = {Usage.Unread, Usage.NumWords};
  return MDNode::get(Context, ConstantAsMetadata::get(
                                  ConstantDataVector::get(Context, Words)));
}

void BufferUsage::addTo(Module &M) const {
  M.getOrInsertNamedMetadata(Key)->addOperand(makeNode(M.getContext(), *this));
}

void KGPU::recordBufferRead(Module &M, unsigned Slot) {
  NamedMDNode *Records = M.getNamedMetadata(BufferUsage::Key);
  if (!Records || !Records->getNumOperands() ||
      !Records->getOperand(0)->getNumOperands())
    return;
  // Not this class if all words are zero: then no slot is marked as unread.
  const auto *Words = mdconst::dyn_extract_or_null<ConstantDataVector>(
      Records->getOperand(0)->getOperand(0));
  if (!Words || Words->getNumElements() != 2)
    return;
  const BufferUsage Usage{uint32_t(Words->getElementAsInteger(0)) &
                              ~(1u << Slot),
                          uint32_t(Words->getElementAsInteger(1))};
  Records->setOperand(0, makeNode(M.getContext(), Usage));
}
