//===- KGPUFastISelBase.h - Map IR values to virtual registers --*- C++ -*-===//
//
// A value has consecutive registers, one for each component of at most 32 bits;
// the maps here hold the first of them. They are virtual, except for some
// values in constant registers.
//
// Blocks are selected in reverse post-order, but the instructions of a block
// from the bottom up. A user in the same block therefore creates the registers
// of its operands before these are selected. An instruction without side
// effects that has no registers by then is dead, or its users have folded it,
// unless another block or a PHI uses it: markLiveValues() finds these
// instructions before selection.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_SELECT_KGPUFASTISELBASE_H
#define KCLC_CODEGEN_SELECT_KGPUFASTISELBASE_H

#include "CodeGen/Target/Registers/KGPURegisterInfo.h"
#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "llvm/CodeGen/FastISel.h"
#include "llvm/CodeGen/FunctionLoweringInfo.h"
#include "llvm/CodeGen/MachineInstrBuilder.h"

namespace llvm {

/// The intrinsic that \p V calls; 0 for anything else, null included.
inline unsigned getCalledIntrinsic(const Value *V) {
  auto *I = dyn_cast_or_null<CallInst>(V);
  return I ? KGPU::getIntrinsicID(*I) : 0;
}
/// Whether \p V calls llvm.kgpu.fcombine or llvm.kgpu.icombine: a hint that the
/// arguments should get consecutive registers.
inline bool isCombineCall(const Value *V) {
  return KGPU::isCombine(getCalledIntrinsic(V));
}
/// The user of \p I if it has exactly one use besides such calls, else null.
inline const User *getSingleUser(const Instruction &I) {
  const User *SingleUser = nullptr;
  for (const User *U : I.users())
    if (!isCombineCall(U)) {
      if (SingleUser)
        return nullptr;
      SingleUser = U;
    }
  return SingleUser;
}

/// The registers of a global variable that lives in registers.
struct AllocRegInfo {
  Register Reg; ///< The first one; 0 until they exist.
  unsigned Count = 0;
  const GlobalVariable *Global = nullptr;
  /// The variable needs no physical register: the hardware or the driver
  /// identifies it by a slot.
  bool HasNoPhysReg = false;
  /// The registers have a value before the function starts.
  bool DefinedAtEntry = false;
  bool Written = false;
  /// The registers are used after the end of the function.
  bool IsLiveOut = false;
  /// The components of the pixel's position that other functions use.
  unsigned UsedElsewhere = 0;
};

/// The state of an IR instruction during selection.
struct InstInfo {
  /// First register of the value; 0 until it has one.
  Register Reg;
  /// Uses that folded the instruction instead of reading its register.
  uint16_t LoweredUses = 0;
  /// A clamp of the result to [0, 1] has been folded into the instruction.
  bool Saturate = false;
  /// A floating-point conversion of the result has been folded into the
  /// instruction.
  bool DestConvert = false;
  /// Used in another block or by a PHI node.
  bool Live = false;
};

/// A source operand of an instruction that is being built.
class SrcOpd {
public:
  SrcOpd(Register Reg) : MO(MachineOperand::CreateReg(Reg, false)) {}
  SrcOpd(MCRegister Reg) : SrcOpd(Register(Reg)) {}
  // Names of physical registers, which would convert to immediates, too.
  SrcOpd(decltype(KGPU::R0_0) Reg) : SrcOpd(Register(Reg)) {}
  SrcOpd(decltype(KGPU::HW_A0) Reg) : SrcOpd(Register(Reg)) {}
  SrcOpd(int Imm) : MO(MachineOperand::CreateImm(Imm)) {}
  /// A register plus an integer has this type, but is no immediate.
  SrcOpd(unsigned) = delete;
  SrcOpd(int64_t Imm) : MO(MachineOperand::CreateImm(Imm)) {}
  SrcOpd(uint64_t Imm) : MO(MachineOperand::CreateImm(Imm)) {}
  SrcOpd(const ConstantFP *Imm) : MO(MachineOperand::CreateFPImm(Imm)) {}
  SrcOpd(const GlobalValue *Address)
      : MO(MachineOperand::CreateGA(Address, 0)) {}
  SrcOpd(const MachineOperand &MO) : MO(MO) {}

  const MachineOperand &get() const { return MO; }

private:
  MachineOperand MO;
};

/// The register that follows \p First after \p N registers.
inline Register next(Register First, unsigned N) {
  return Register(First.id() + N);
}

class KGPUFastISelBase : public FastISel {
public:
  explicit KGPUFastISelBase(FunctionLoweringInfo &FuncInfo);

  /// Returns the first register of \p V, or 0 if it has none; never creates
  /// one.
  Register lookUpRegForValue(const Value *V) const;
  /// Makes \p Reg the first of \p NumRegs registers of \p V. Earlier uses of
  /// other registers for \p V are rewritten after the last block.
  void UpdateValueMap(const Value *V, Register Reg, unsigned NumRegs = 1);

  void startNewBlock();
  /// Finds the instructions that are used in other blocks or by PHI nodes.
  void markLiveValues();
  bool isLive(const Instruction &I) const { return info(I).Live; }

  InstInfo &info(const Instruction &I) { return InstRecords.find(&I)->second; }
  const InstInfo &info(const Instruction &I) const {
    return InstRecords.find(&I)->second;
  }

  /// Records that \p N uses have folded \p I.
  void addLoweringCountAtUseSite(const Instruction &I, unsigned N = 1) {
    info(I).LoweredUses += N;
  }
  /// Whether a use of \p I still needs its register. Calls that only hint at
  /// consecutive registers are ignored without \p AllUses.
  bool needToLowerInstAtDefSite(const Instruction &I, bool AllUses) const;

  /// Inserts an instruction without operands at the insertion point.
  MachineInstrBuilder emit(unsigned Opcode) {
    return BuildMI(*FuncInfo.MBB, FuncInfo.InsertPt, DbgLoc, TII.get(Opcode));
  }
  /// Emits an instruction without defs: the sources, then the modifier word.
  MachineInstrBuilder emit(unsigned Opcode, ArrayRef<SrcOpd> Srcs,
                           uint64_t Mods);
  /// Emits an instruction that defines \p Dst.
  void emit(unsigned Opcode, Register Dst, ArrayRef<SrcOpd> Srcs,
            uint64_t Mods);
  /// Emits an instruction that defines a new register of \p RC, and returns it.
  Register emit(unsigned Opcode, const TargetRegisterClass *RC,
                ArrayRef<SrcOpd> Srcs, uint64_t Mods) {
    Register Dst = createResultReg(RC);
    emit(Opcode, Dst, Srcs, Mods);
    return Dst;
  }

protected:
  DenseMap<const Instruction *, InstInfo> InstRecords;
  /// Set if the pass that drives selection looks up instructions in
  /// FuncInfo.ValueMap.
  bool SharesValueMap = false;
};

} // namespace llvm

#endif // KCLC_CODEGEN_SELECT_KGPUFASTISELBASE_H
