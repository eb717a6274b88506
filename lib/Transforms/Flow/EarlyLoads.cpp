//===- EarlyLoads.cpp - Loads that no branch avoids -----------------------===//

#include "Transforms/Flow/EarlyLoads.h"
#include "Analysis/CostModel.h"
#include "Chip/ModuleInfo.h"
#include "IR/AddressSpaces.h"
#include "Passes.h"
#include "llvm/ADT/PostOrderIterator.h"
#include "llvm/Analysis/CFG.h"
#include "llvm/Analysis/TargetTransformInfo.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/CFG.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/Module.h"
#include "llvm/IR/PatternMatch.h"
#include "llvm/IR/ValueHandle.h"
#include "llvm/Pass.h"
#include "llvm/Transforms/Utils/Local.h"
#include <map>

using namespace llvm;
using namespace llvm::PatternMatch;

/// Registers that may wait for their readers behind branches.
static constexpr unsigned MostWords = 16;

namespace {

/// What a load reads, as the distance from an index that others share. The
/// optimiser leaves (i + 1) + 1 beside i + 2 in unrolled loops.
struct Element {
  Type *Ty;
  const Value *Buffer, *Index;
  /// 0 if the index is as wide as the pointer.
  unsigned Extension = 0;
  int64_t Distance = 0;

  static Optional<Element> of(const LoadInst &Load);
  bool operator<(const Element &E) const {
    return std::tie(Ty, Buffer, Index, Extension, Distance) <
           std::tie(E.Ty, E.Buffer, E.Index, E.Extension, E.Distance);
  }
};

/// Follows all ways from one branch until they end or something is written.
class Ways {
public:
  Ways(ArrayRef<BasicBlock *> Order, size_t Start)
      : Order(Order), Start(*Order[Start]), Next(Start + 1),
        Open(succ_size(Order[Start])) {
    Passed.insert(&this->Start);
  }

  /// Moves the loads to which all of them lead.
  bool moveLoads();
  /// Lets others take the same elements from there, and adds the blocks to \p
  /// Shorter.
  void shareLoads(SmallVectorImpl<WeakVH> &Shorter);

private:
  bool moveLoadsOf(BasicBlock &Block);
  bool moveAddress(Value *V, unsigned Depth);
  bool isAhead(const Value *V) const;

  ArrayRef<BasicBlock *> Order;
  BasicBlock &Start;
  size_t Next;
  /// How many ways lead on from the blocks that were passed.
  size_t Open;
  unsigned Words = 0;
  SmallPtrSet<const BasicBlock *, 32> Passed;
  /// Blocks that write nothing.
  SmallVector<BasicBlock *, 32> Quiet;
  std::map<Element, LoadInst *> Moved;
};

class EarlyLoads : public FunctionPass {
public:
  static char ID;
  EarlyLoads() : FunctionPass(ID) {}

  bool runOnFunction(Function &F) override;
};

} // namespace

char EarlyLoads::ID;
INITIALIZE_PASS(EarlyLoads, "kgpu-early-loads", "Loads that no branch avoids",
                false, false)

FunctionPass *llvm::createEarlyLoadsPass() { return new EarlyLoads; }

Optional<Element> Element::of(const LoadInst &Load) {
  const auto *GEP = dyn_cast<GetElementPtrInst>(Load.getPointerOperand());
  if (!GEP || GEP->getNumIndices() != 1)
    return None;
  Element E{Load.getType(), GEP->getPointerOperand(), GEP->getOperand(1)};
  if (const auto *Cast = dyn_cast<CastInst>(E.Index)) {
    E.Extension = Cast->getOpcode();
    E.Index = Cast->getOperand(0);
  }
  const Value *X;
  const APInt *C;
  while (match(E.Index, m_c_Add(m_Value(X), m_APInt(C)))) {
    const auto *Sum = cast<OverflowingBinaryOperator>(E.Index);
    if (E.Extension &&
        !(E.Extension == Instruction::ZExt ? Sum->hasNoUnsignedWrap()
                                           : Sum->hasNoSignedWrap()))
      break;
    E.Index = X;
    E.Distance += C->getSExtValue();
  }
  return E;
}

/// Whether \p V is there at the end of the first block.
bool Ways::isAhead(const Value *V) const {
  const auto *I = dyn_cast<Instruction>(V);
  return !I || I->getParent() == &Start || !Passed.count(I->getParent());
}

/// Moves what \p V is computed from, if it takes a few steps only.
bool Ways::moveAddress(Value *V, unsigned Depth) {
  if (isAhead(V))
    return true;
  auto *I = cast<Instruction>(V);
  if (!Depth || isa<PHINode>(I) || I->mayReadFromMemory() ||
      !isSafeToSpeculativelyExecute(I) ||
      !all_of(I->operands(),
              [&](Value *Operand) { return moveAddress(Operand, Depth - 1); }))
    return false;
  I->moveBefore(Start.getTerminator());
  return true;
}

/// Returns false if nothing behind may move.
bool Ways::moveLoadsOf(BasicBlock &Block) {
  constexpr unsigned MostSteps = 3;
  for (Instruction &I : make_early_inc_range(Block)) {
    if (I.mayWriteToMemory() || !isGuaranteedToTransferExecutionToSuccessor(&I))
      return false;
    auto *Load = dyn_cast<LoadInst>(&I);
    if (!Load || !Load->isSimple() ||
        Load->getPointerAddressSpace() != GLOBAL_ADDR_SPACE)
      continue;
    const DataLayout &DL = I.getModule()->getDataLayout();
    const unsigned Size =
        divideCeil(DL.getTypeStoreSize(Load->getType()).getFixedSize(), 4);
    if (Words + Size > MostWords)
      return false;
    if (!moveAddress(Load->getPointerOperand(), MostSteps))
      continue;
    Load->moveBefore(Start.getTerminator());
    Words += Size;
    if (const Optional<Element> E = Element::of(*Load))
      Moved.emplace(*E, Load);
  }
  return true;
}

bool Ways::moveLoads() {
  constexpr size_t MostBlocks = 128;
  const size_t End = std::min(Order.size(), Next + MostBlocks);
  for (; Next != End; ++Next) {
    BasicBlock &Block = *Order[Next];
    size_t Arriving = 0;
    for (const BasicBlock *From : predecessors(&Block)) {
      // Another way leads here, or a loop begins.
      if (!Passed.count(From))
        return Words;
      ++Arriving;
    }
    Open -= Arriving;
    Passed.insert(&Block);
    if (!Open) {
      if (!moveLoadsOf(Block))
        return Words;
    } else if (any_of(Block, [](const Instruction &I) {
                 return I.mayWriteToMemory() ||
                        !isGuaranteedToTransferExecutionToSuccessor(&I);
               })) {
      return Words;
    }
    Quiet.push_back(&Block);
    // Who leaves here never comes to the others.
    if (succ_empty(&Block))
      return Words;
    Open += succ_size(&Block);
  }
  return Words;
}

void Ways::shareLoads(SmallVectorImpl<WeakVH> &Shorter) {
  Shorter.emplace_back(&Start);
  for (BasicBlock *Block : Quiet) {
    Shorter.emplace_back(Block);
    for (Instruction &I : make_early_inc_range(*Block)) {
      auto *Load = dyn_cast<LoadInst>(&I);
      const Optional<Element> E =
          Load && Load->isSimple() ? Element::of(*Load) : None;
      if (const auto Found = E ? Moved.find(*E) : Moved.end();
          Found != Moved.end()) {
        Load->replaceAllUsesWith(Found->second);
        // With its address, which would keep branches from being joined.
        RecursivelyDeleteTriviallyDeadInstructions(Load);
      }
    }
  }
}

/// What is left in the blocks may be short enough for all lanes.
static void joinBlocks(Function &F, ArrayRef<WeakVH> Blocks,
                       const TargetTransformInfo &TTI) {
  SmallVector<std::pair<const BasicBlock *, const BasicBlock *>, 8> Edges;
  FindFunctionBackedges(F, Edges);
  SmallVector<WeakVH, 8> Headers;
  for (const auto &Edge : Edges)
    Headers.emplace_back(const_cast<BasicBlock *>(Edge.second));
  for (bool Again = true; Again;) {
    Again = false;
    for (const WeakVH &Block : Blocks)
      if (Block)
        Again |= simplifyCFG(cast<BasicBlock>(Block), TTI, /*DTU=*/nullptr,
                             SimplifyCFGOptions(), Headers);
  }
}

bool EarlyLoads::runOnFunction(Function &F) {
  if (skipFunction(F) || !KGPUModuleInfo::isModuleCLKernel(*F.getParent()))
    return false;
  const ReversePostOrderTraversal<Function *> Blocks(&F);
  const SmallVector<BasicBlock *, 32> Order(Blocks.begin(), Blocks.end());
  SmallVector<WeakVH, 32> Shorter;
  for (size_t N = 0; N != Order.size(); ++N)
    if (succ_size(Order[N]) > 1)
      if (Ways All(Order, N); All.moveLoads())
        All.shareLoads(Shorter);
  if (Shorter.empty())
    return false;
  joinBlocks(F, Shorter, KGPU::getTargetTransformInfo(F));
  return true;
}
