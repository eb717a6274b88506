//===- GraphSelector.cpp - Selection by SelectionDAGISel ------------------===//

#include "Testing/GraphSelector.h"
#include "CodeGen/Select/KGPUFastISel.h"
#include "Support/Recovery.h"
#include "llvm/CodeGen/SelectionDAGISel.h"
#include "llvm/IR/InstIterator.h"

using namespace llvm;

namespace {

/// Implements the interface of FastISel by the functions of KGPUFastISel.
class DAGFastISel : public KGPUFastISel {
public:
  DAGFastISel(FunctionLoweringInfo &FuncInfo, const TargetLibraryInfo *Library)
      : KGPUFastISel(FuncInfo) {
    LibInfo = Library;
    SharesValueMap = true;
    markLiveValues();
    checkPhis();
    replaceRegisters();
  }
  /// SelectionDAGISel has no other hook after the last instruction.
  ~DAGFastISel() override {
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
  /// SelectionDAGISel has already created registers for values that are live
  /// across blocks, but their number and classes may be wrong.
  void replaceRegisters() {
    for (const Instruction &I : instructions(*FuncInfo.Fn))
      FuncInfo.ValueMap.erase(&I);
    for (const Instruction &I : instructions(*FuncInfo.Fn))
      if (isLive(I))
        getKGPURegForValue(&I);
  }
  /// Replaces the PHIs of SelectionDAGISel, which isn't aware of the blocks
  /// that selection of a switch adds, nor that PHIs can't read constant
  /// registers.
  void selectPhis() {
    for (MachineBasicBlock &MBB : *MF)
      while (!MBB.empty() && MBB.front().isPHI())
        MBB.front().eraseFromParent();
    for (const BasicBlock &BB : *FuncInfo.Fn)
      SelectPHINodes(BB);
  }
  /// Rejects PHIs of illegal types: SelectionDAGISel builds DAGs for their
  /// incoming values, which nothing selects.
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
  // The target machine only returns a const pointer, but no pass has used the
  // lowering yet.
  const_cast<KGPUTargetLowering &>(*TM.getTargetLowering())
      .enableSelectionDAG(*TM.getRegisterInfo(),
                          [](FunctionLoweringInfo &FuncInfo,
                             const TargetLibraryInfo *Library) -> FastISel * {
                            return new DAGFastISel(FuncInfo, Library);
                          });
  return new KGPUDAGToDAGISel(TM);
}
