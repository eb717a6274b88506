//===- GraphSelector.cpp - Selection by LLVM's pass -----------------------===//

#include "Testing/GraphSelector.h"
#include "CodeGen/Select/KGPUFastISel.h"
#include "Support/Recovery.h"
#include "llvm/CodeGen/SelectionDAGISel.h"
#include "llvm/IR/InstIterator.h"

using namespace llvm;

namespace {

/// Answers the other pass's questions with the selector's own functions.
class OfferedISel : public KGPUFastISel {
public:
  OfferedISel(FunctionLoweringInfo &FuncInfo, const TargetLibraryInfo *Library)
      : KGPUFastISel(FuncInfo) {
    LibInfo = Library;
    SharesValueMap = true;
    markLiveValues();
    checkPhis();
    replaceRegisters();
  }
  /// The other pass has no last word for the target but this one.
  ~OfferedISel() override {
    selectPhis();
    finishFunction();
  }

  bool fastSelectInstruction(const Instruction *I) override {
    SelectInstruction(*I);
    return true;
  }
  bool fastLowerArguments() override {
    LowerArguments();
    return true;
  }
  unsigned fastMaterializeConstant(const Constant *C) override {
    return getKGPURegForValue(C);
  }

private:
  /// What crosses blocks has registers already, but not always as many as here,
  /// nor in the right classes.
  void replaceRegisters() {
    for (const Instruction &I : instructions(*FuncInfo.Fn))
      FuncInfo.ValueMap.erase(&I);
    for (const Instruction &I : instructions(*FuncInfo.Fn))
      if (isLive(I))
        getKGPURegForValue(&I);
  }
  /// Anew: the other pass knows neither the blocks that a switch adds nor that
  /// PHI nodes read no constant registers.
  void selectPhis() {
    for (MachineBasicBlock &MBB : *MF)
      while (!MBB.empty() && MBB.front().isPHI())
        MBB.front().eraseFromParent();
    for (const BasicBlock &BB : *FuncInfo.Fn)
      SelectPHINodes(BB);
  }
  /// The other pass makes graphs of what feeds PHI nodes of odd types, and
  /// nobody selects those.
  void checkPhis() const {
    for (const BasicBlock &BB : *FuncInfo.Fn)
      for (const PHINode &Phi : BB.phis())
        if (!Phi.use_empty() &&
            !TLI.isTypeLegal(TLI.getValueType(DL, Phi.getType())))
          failToSelect(Phi, "A PHI node of an odd type");
  }
};

class KGPUDAGToDAGISel : public SelectionDAGISel {
public:
  explicit KGPUDAGToDAGISel(KGPUTargetMachine &TM) : SelectionDAGISel(TM) {}
  StringRef getPassName() const override {
    return "KGPU DAG->DAG Pattern Instruction Selection";
  }

private:
  void Select(SDNode *) override {
    KCLC_UNREACHABLE("back-end lowering failure");
  }
};

} // namespace

FunctionPass *llvm::createKGPUISelDag(KGPUTargetMachine &TM) {
  TM.setFastISel(true);
  // The machine shows its parts as constant, but may change until it is used.
  const_cast<KGPUTargetLowering &>(*TM.getTargetLowering())
      .offerInstructions(*TM.getRegisterInfo(),
                         [](FunctionLoweringInfo &FuncInfo,
                            const TargetLibraryInfo *Library) -> FastISel * {
                           return new OfferedISel(FuncInfo, Library);
                         });
  return new KGPUDAGToDAGISel(TM);
}
