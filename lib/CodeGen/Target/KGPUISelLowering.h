//===- KGPUISelLowering.h - Legal types and calling conventions -*- C++ -*-===//
//
// The implementation of TargetLowering: the register class of each legal type,
// and which registers pass arguments and results. Instruction selection itself
// is in CodeGen/Select.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_TARGET_KGPUISELLOWERING_H
#define KCLC_CODEGEN_TARGET_KGPUISELLOWERING_H

#include "llvm/CodeGen/CallingConvLower.h"
#include "llvm/CodeGen/TargetLowering.h"

namespace llvm {

class KGPUTargetLowering : public TargetLowering {
public:
  explicit KGPUTargetLowering(const TargetMachine &TM);

  /// Return the calling convention of the functions in the module of \p MF.
  /// Kernels have none: the runtime provides their arguments.
  CCAssignFn *CCAssignFnForCall(const MachineFunction &MF) const;
  CCAssignFn *CCAssignFnForReturn(const MachineFunction &MF) const;

  /// Whether instructions can encode \p Value: true for twelve constants, with
  /// either sign, since source modifiers can negate them.
  bool isFPImmLegal(const APFloat &Value, EVT VT,
                    bool ForCodeSize = false) const override;
  EVT getSetCCResultType(const DataLayout &, LLVMContext &,
                         EVT) const override {
    return MVT::i32;
  }
  /// Returns true to keep LLVM from expanding divisions: this target expands
  /// them itself, beginning with a reciprocal.
  bool isIntDivCheap(EVT, AttributeList) const override { return true; }
  ConstraintType getConstraintType(StringRef Constraint) const override;

  using FastISelFactory = FastISel *(*)(FunctionLoweringInfo &,
                                        const TargetLibraryInfo *);
  /// Prepares for SelectionDAGISel, which needs a register class for each type.
  /// It calls the selector that \p Factory creates for each instruction.
  void enableSelectionDAG(const TargetRegisterInfo &TRI,
                          FastISelFactory Factory);
  FastISel *createFastISel(FunctionLoweringInfo &FuncInfo,
                           const TargetLibraryInfo *Library) const override {
    return Factory ? Factory(FuncInfo, Library) : nullptr;
  }

private:
  FastISelFactory Factory = nullptr;
};

} // namespace llvm

#endif // KCLC_CODEGEN_TARGET_KGPUISELLOWERING_H
