//===- KGPUISelLowering.h - Which types and constants are native ----------===//

#ifndef KCLC_CODEGEN_TARGET_KGPUISELLOWERING_H
#define KCLC_CODEGEN_TARGET_KGPUISELLOWERING_H

#include "llvm/CodeGen/CallingConvLower.h"
#include "llvm/CodeGen/TargetLowering.h"

namespace llvm {

class KGPUTargetLowering : public TargetLowering {
public:
  explicit KGPUTargetLowering(const TargetMachine &TM);

  /// Where the functions of \p MF's module pass arguments and results. Kernels
  /// get theirs from the runtime.
  CCAssignFn *CCAssignFnForCall(const MachineFunction &MF) const;
  CCAssignFn *CCAssignFnForReturn(const MachineFunction &MF) const;

  /// Instructions encode twelve magnitudes; the sign is a source modifier.
  bool isFPImmLegal(const APFloat &Value, EVT VT,
                    bool ForCodeSize = false) const override;
  EVT getSetCCResultType(const DataLayout &, LLVMContext &,
                         EVT) const override {
    return MVT::i32;
  }
  /// Selection builds its own sequences, which start from a reciprocal.
  bool isIntDivCheap(EVT, AttributeList) const override { return true; }
  ConstraintType getConstraintType(StringRef Constraint) const override;

  using FastISelFactory = FastISel *(*)(FunctionLoweringInfo &,
                                        const TargetLibraryInfo *);
  /// Prepares for LLVM's own selection, which asks for the registers of all
  /// types and offers each instruction to what \p Factory makes.
  void offerInstructions(const TargetRegisterInfo &TRI,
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
