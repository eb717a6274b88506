//===- KGPUFastISelBase.h - Registers of IR values during selection -------===//
//
// A value lives in virtual registers with consecutive numbers, one for each
// component of at most 32 bits; the maps here hold the first of them.
//
// Blocks are selected in reverse post-order, but the instructions of a block
// bottom-up. A user therefore asks for the registers of its operands before
// those are selected, and an instruction that nobody asked for is dead.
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
/// Calls that only wish for neighbouring registers.
inline bool isCombineCall(const Value *V) {
  return KGPU::isCombine(getCalledIntrinsic(V));
}
/// The one user of \p I that computes something with it; null if there are
/// others, or none.
inline const User *getSingleUser(const Instruction &I) {
  const User *Reader = nullptr;
  for (const User *U : I.users())
    if (!isCombineCall(U)) {
      if (Reader)
        return nullptr;
      Reader = U;
    }
  return Reader;
}

/// The registers of a global variable that lives in registers.
struct AllocRegInfo {
  Register Reg; ///< The first one; 0 until they exist.
  unsigned Count = 0;
  const GlobalVariable *Global = nullptr;
  /// Nothing fixes where the registers go.
  bool Unplaced = false;
  /// Something outside the function's code defines the registers before it
  /// starts.
  bool DefinedAtEntry = false;
  bool Written = false;
  /// Somebody reads the registers behind the function's end.
  bool IsKept = false;
};

/// What selection remembers about one IR instruction.
struct InstInfo {
  /// First register of the value; 0 while nobody has asked for it.
  Register Reg;
  /// Use sites that selected the instruction again in place instead of reading
  /// its register.
  uint16_t LoweredUses = 0;
  /// A clamp to [0, 1] of the result has been folded into the instruction.
  bool Saturate = false;
  /// The instruction writes its result in the precision of the conversion that
  /// follows it.
  bool DestConvert = false;
  /// Used in another block or by a PHI node.
  bool Live = false;
};

/// A source operand of an instruction that is being built.
class SrcOpd {
public:
  SrcOpd(Register Reg) : MO(MachineOperand::CreateReg(Reg, false)) {}
  SrcOpd(MCRegister Reg) : SrcOpd(Register(Reg)) {}
  // Registers by their names, which would convert to immediates too.
  SrcOpd(decltype(KGPU::R0_0) Reg) : SrcOpd(Register(Reg)) {}
  SrcOpd(decltype(KGPU::HW_A0) Reg) : SrcOpd(Register(Reg)) {}
  SrcOpd(int Imm) : MO(MachineOperand::CreateImm(Imm)) {}
  /// The type of a register plus a number, which is no immediate.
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

/// The register \p N places behind \p First.
inline Register next(Register First, unsigned N) {
  return Register(First.id() + N);
}

class KGPUFastISelBase : public FastISel {
public:
  explicit KGPUFastISelBase(FunctionLoweringInfo &FuncInfo);

  /// The value's first register, or 0; creates nothing.
  Register lookUpRegForValue(const Value *V) const;
  /// Makes \p Reg the first of \p NumRegs registers of \p V. Users that read
  /// other registers so far are redirected after the last block.
  void UpdateValueMap(const Value *V, Register Reg, unsigned NumRegs = 1);

  void startNewBlock();
  /// Marks what something outside its block needs.
  void markLiveValues();
  bool isLive(const Instruction &I) const { return info(I).Live; }

  InstInfo &info(const Instruction &I) { return InstRecords.find(&I)->second; }
  const InstInfo &info(const Instruction &I) const {
    return InstRecords.find(&I)->second;
  }

  /// Counts uses that selected \p I in place.
  void addLoweringCountAtUseSite(const Instruction &I, unsigned N = 1) {
    info(I).LoweredUses += N;
  }
  /// Whether some use still reads the register of \p I. Uses that only tie
  /// registers together count with \p AllUses alone.
  bool needToLowerInstAtDefSite(const Instruction &I, bool AllUses) const;

  /// Appends an instruction without operands at the insertion point.
  MachineInstrBuilder emit(unsigned Opcode) {
    return BuildMI(*FuncInfo.MBB, FuncInfo.InsertPt, DbgLoc, TII.get(Opcode));
  }
  /// \p Opcode without a definition: the sources, then the modifier word.
  MachineInstrBuilder emit(unsigned Opcode, ArrayRef<SrcOpd> Srcs,
                           uint64_t Mods);
  /// \p Opcode with the definition \p Dst, the sources and the modifier word.
  void emit(unsigned Opcode, Register Dst, ArrayRef<SrcOpd> Srcs,
            uint64_t Mods);
  /// \p Opcode with a new register of \p RC, which is returned, as definition.
  Register emit(unsigned Opcode, const TargetRegisterClass *RC,
                ArrayRef<SrcOpd> Srcs, uint64_t Mods) {
    Register Dst = createResultReg(RC);
    emit(Opcode, Dst, Srcs, Mods);
    return Dst;
  }

protected:
  DenseMap<const Instruction *, InstInfo> InstRecords;
  /// The driver looks for the registers of instructions, too.
  bool SharesValueMap = false;
};

} // namespace llvm

#endif // KCLC_CODEGEN_SELECT_KGPUFASTISELBASE_H
