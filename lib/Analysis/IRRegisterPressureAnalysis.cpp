//===- IRRegisterPressureAnalysis.cpp - Estimate register pressure in IR --===//

#include "Analysis/IRRegisterPressureAnalysis.h"
#include "Passes.h"
#include "llvm/ADT/DepthFirstIterator.h"
#include "llvm/ADT/SmallPtrSet.h"
#include "llvm/IR/CFG.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/Module.h"

using namespace llvm;

using ValueSet = SmallPtrSet<const Instruction *, 16>;

/// The 32-bit registers for \p Values. Two 16-bit values share one, and smaller
/// types use 16 bits, too.
static unsigned calculateRegisterPressure(const ValueSet &Values) {
  unsigned Bits = 0;
  for (const Instruction *I : Values) {
    const Type *Ty = I->getType();
    const auto *Vector = dyn_cast<FixedVectorType>(Ty);
    Bits += std::max(16u, Ty->getScalarSizeInBits()) *
            (Vector ? Vector->getNumElements() : 1);
  }
  return Bits / 32;
}

namespace {
/// The live-ins of each block. A value that a PHI node uses counts as live-in
/// both in the block of the PHI and in the incoming block, even if it is
/// defined there.
class LiveValues {
public:
  explicit LiveValues(Function &F);
  const ValueSet &in(const BasicBlock *Block) { return Live[Block]; }
  ValueSet out(const BasicBlock &Block);

private:
  void addLiveRange(const Instruction &Value, const BasicBlock *From);

  DenseMap<const BasicBlock *, ValueSet> Live;
};

class IRRegisterPressureAnalysis : public FunctionPass {
public:
  static char ID;
  IRRegisterPressureAnalysis() : FunctionPass(ID) {}
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.setPreservesAll();
  }
  bool runOnFunction(Function &F) override;
};
} // namespace

char IRRegisterPressureAnalysis::ID;
INITIALIZE_PASS(IRRegisterPressureAnalysis, "IRRegisterPressureAnalysis",
                "IR Register Pressure Analysis", false, true)

FunctionPass *llvm::createIRRegisterPressureAnalysisPass() {
  return new IRRegisterPressureAnalysis;
}

//===----------------------------------------------------------------------===//
// Liveness
//===----------------------------------------------------------------------===//

LiveValues::LiveValues(Function &F) {
  DenseMap<const BasicBlock *, ValueSet> UsedByPHIs;
  // Backwards from the last block: blocks that don't reach it need no values.
  for (const BasicBlock *Block : inverse_depth_first(&F.back()))
    for (const Instruction &I : *Block)
      for (const Use &Operand : I.operands()) {
        const auto *Value = dyn_cast<Instruction>(Operand);
        if (!Value || Value->getParent() == Block)
          continue;
        if (const auto *PHI = dyn_cast<PHINode>(&I)) {
          UsedByPHIs[Block].insert(Value);
          addLiveRange(*Value, PHI->getIncomingBlock(Operand));
        } else {
          addLiveRange(*Value, Block);
        }
      }
  for (const auto &[Block, Values] : UsedByPHIs)
    Live[Block].insert(Values.begin(), Values.end());
}

void LiveValues::addLiveRange(const Instruction &Value,
                              const BasicBlock *From) {
  SmallVector<const BasicBlock *, 8> Blocks{From};
  while (!Blocks.empty()) {
    const BasicBlock *Block = Blocks.pop_back_val();
    if (!Live[Block].insert(&Value).second || Block == Value.getParent())
      continue;
    for (const BasicBlock *Pred : predecessors(Block))
      if (Pred != Value.getParent())
        Blocks.push_back(Pred);
  }
}

ValueSet LiveValues::out(const BasicBlock &Block) {
  ValueSet Values;
  for (const BasicBlock *Next : successors(&Block))
    Values.insert(in(Next).begin(), in(Next).end());
  return Values;
}

//===----------------------------------------------------------------------===//
// Pressure of each block
//===----------------------------------------------------------------------===//

/// The maximum pressure in \p Block. \p Live are its live-outs.
static unsigned findPeak(const BasicBlock &Block, ValueSet Live) {
  unsigned Peak = 0;
  for (const Instruction &I : reverse(Block)) {
    if (!isa<PHINode>(I))
      for (const Value *Operand : I.operands())
        if (const auto *Value = dyn_cast<Instruction>(Operand))
          Live.insert(Value);
    Live.erase(&I);
    Peak = std::max(Peak, calculateRegisterPressure(Live));
  }
  return Peak;
}

static MDNode *createRecord(const BasicBlock &Block, LiveValues &Live) {
  const ValueSet &In = Live.in(&Block);
  ValueSet Through, Defined;
  for (const Instruction *I : Live.out(Block)) {
    if (In.count(I))
      Through.insert(I);
    if (I->getParent() == &Block)
      Defined.insert(I);
  }
  const unsigned ForThrough = calculateRegisterPressure(Through),
                 ForDefined = calculateRegisterPressure(Defined);
  ValueSet LiveOut = Through;
  LiveOut.insert(Defined.begin(), Defined.end());
  const unsigned Peak = findPeak(Block, std::move(LiveOut));

  LLVMContext &Context = Block.getContext();
  SmallVector<Metadata *, 6> Record{MDString::get(Context, Block.getName())};
  for (const unsigned Figure : {Peak, calculateRegisterPressure(In), ForThrough,
                                Peak - ForThrough - ForDefined, ForDefined})
    Record.push_back(ConstantAsMetadata::get(
        ConstantInt::get(Type::getInt32Ty(Context), Figure)));
  return MDNode::get(Context, Record);
}

bool IRRegisterPressureAnalysis::runOnFunction(Function &F) {
  LiveValues Live(F);
  SmallVector<Metadata *, 16> Record{ValueAsMetadata::get(&F)};
  for (const BasicBlock &Block : F)
    Record.push_back(createRecord(Block, Live));

  // Replaces the record of an earlier run.
  NamedMDNode *Records =
      F.getParent()->getOrInsertNamedMetadata("kgpu.ir.register.pressure");
  SmallVector<MDNode *, 16> Others;
  for (MDNode *Other : Records->operands())
    if (Other->getOperand(0) != Record[0])
      Others.push_back(Other);
  Records->clearOperands();
  for (MDNode *Other : Others)
    Records->addOperand(Other);
  Records->addOperand(MDNode::get(F.getContext(), Record));
  return true;
}
