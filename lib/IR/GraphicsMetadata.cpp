/*
 * Finds the global variable behind a pointer from the number of its address space, and tells
 * whether metadata lists that variable as a buffer or constant buffer. The number selects a node
 * in one list of the module, whose first operand is the variable; the same variable is then
 * searched for in a second list. Missing metadata leads to null or false, not to an error.
 */
#include "IR/GraphicsMetadata.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/Module.h"

using namespace llvm;

/// Set in the number of every named address space; the rest is its index.
static constexpr unsigned NamedAddressSpace = 1u << 23;

static const GlobalVariable *getVariable(const MDNode &Node) {
  return Node.getNumOperands()
             ? mdconst::dyn_extract_or_null<GlobalVariable>(Node.getOperand(0))
             : nullptr;
}

const GlobalVariable *KGPU::getNamedVariable(const Module &M,
                                             const Value &Pointer) {
  unsigned AddressSpace = Pointer.getType()->getPointerAddressSpace();
  if (!(AddressSpace & NamedAddressSpace))
    return nullptr;
  const NamedMDNode *Bases = M.getNamedMetadata("kgpu.named_addrspace.bases");
  // Address space 8388610 is 2^23 + 2 and selects the third node. An index past the end gives
  // null.
  unsigned Index = AddressSpace & ~NamedAddressSpace;
  return Bases && Index < Bases->getNumOperands()
             ? getVariable(*Bases->getOperand(Index))
             : nullptr;
}

static bool isInList(const Module &M, const Value &Pointer, StringRef List) {
  const GlobalVariable *Variable = KGPU::getNamedVariable(M, Pointer);
  const NamedMDNode *Nodes = M.getNamedMetadata(List);
  return Variable && Nodes && any_of(Nodes->operands(), [&](const MDNode *N) {
           return getVariable(*N) == Variable;
         });
}

bool KGPU::isInBuffer(const Module &M, const Value &Pointer) {
  return isInList(M, Pointer, "kgpu.symbols.buffer");
}

bool KGPU::isInConstantBuffer(const Module &M, const Value &Pointer) {
  return isInList(M, Pointer, "kglnext_cb_locations");
}
