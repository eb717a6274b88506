//===- IRRegisterPressureAnalysis.cpp - Registers that IR needs -----------===//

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

/// Values of 16 bits and less share registers in pairs.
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
/// The values from other blocks that each block uses or that live through it.
/// What a PHI node reads counts in its own block and in the one before.
class LiveValues {
public:
  explicit LiveValues(Function &F);
  const ValueSet &in(const BasicBlock *Block) { return Live[Block]; }
  ValueSet out(const BasicBlock &Block);

private:
  void followUp(const Instruction &Value, const BasicBlock *From);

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
  DenseMap<const BasicBlock *, ValueSet> ReadByPHIs;
  // From the end: what never comes there needs nothing.
  for (const BasicBlock *Block : inverse_depth_first(&F.back()))
    for (const Instruction &I : *Block)
      for (const Use &Operand : I.operands()) {
        const auto *Value = dyn_cast<Instruction>(Operand);
        if (!Value || Value->getParent() == Block)
          continue;
        if (const auto *PHI = dyn_cast<PHINode>(&I)) {
          ReadByPHIs[Block].insert(Value);
          followUp(*Value, PHI->getIncomingBlock(Operand));
        } else {
          followUp(*Value, Block);
        }
      }
  for (const auto &[Block, Values] : ReadByPHIs)
    Live[Block].insert(Values.begin(), Values.end());
}

void LiveValues::followUp(const Instruction &Value, const BasicBlock *From) {
  SmallVector<const BasicBlock *, 8> Blocks{From};
  while (!Blocks.empty()) {
    const BasicBlock *Block = Blocks.pop_back_val();
    if (!Live[Block].insert(&Value).second || Block == Value.getParent())
      continue;
    for (const BasicBlock *Before : predecessors(Block))
      if (Before != Value.getParent())
        Blocks.push_back(Before);
  }
}

ValueSet LiveValues::out(const BasicBlock &Block) {
  ValueSet Values;
  for (const BasicBlock *Next : successors(&Block))
    Values.insert(in(Next).begin(), in(Next).end());
  return Values;
}

//===----------------------------------------------------------------------===//
// Figures
//===----------------------------------------------------------------------===//

/// The most registers at any place of \p Block, behind which \p Live are alive.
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

static MDNode *describe(const BasicBlock &Block, LiveValues &Live) {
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
  ValueSet Behind = Through;
  Behind.insert(Defined.begin(), Defined.end());
  const unsigned Peak = findPeak(Block, std::move(Behind));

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
    Record.push_back(describe(Block, Live));

  // In place of what an earlier run has found.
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
