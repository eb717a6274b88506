//===- KGPURegisterInfo.cpp - Register classes and aliases ----------------===//

#include "CodeGen/Target/Registers/KGPURegisterInfo.h"
#include "CodeGen/State/RegisterHints.h"
#include "CodeGen/Target/KGPUMachineFunctionInfo.h"
#include "CodeGen/Target/KGPUTargetMachine.h"
#include "IR/Metadata/SymbolAllocInfo.h"
#include "Support/Recovery.h"
#include "llvm/CodeGen/MachineFrameInfo.h"
#include "llvm/CodeGen/MachineFunction.h"
#include "llvm/Support/CommandLine.h"

#define GET_REGINFO_TARGET_DESC
#include "KGPU-register-info.inc"

using namespace llvm;

// Decides only whether isNullOrDummyReg() accepts HW_R63.
static cl::opt<bool> DummyAsNull("dummy-as-null", cl::init(true),
                                 cl::desc("dummy as null"), cl::Hidden);

// Folds the class IDs into a 32-bit mask at compile time, so that a query is one shift and one
// test. This works only while the IDs of all classes passed in are below 32. A null class belongs
// to no set.
template <unsigned... IDs> static bool isOneOf(const TargetRegisterClass *RC) {
  constexpr uint32_t Any = ((1u << IDs) | ...);
  return RC && Any >> RC->getID() & 1;
}

namespace {
/// The register numbers below \p End that no previous range contains.
struct ClassRange {
  unsigned End;
  const TargetRegisterClass *RC;
};
} // namespace

// Must be in ascending order of register numbers, because each range starts where the previous one
// ends. Registers from HC0_0 up to, but not including, HR0_0 are thus in HalfCCRegClass. The first
// range also covers number 0, NoRegister, which getPhysRegClass() rejects before its lookup.
static constexpr ClassRange ClassRanges[] = {
    {KGPU::HC0_0, &KGPU::FullCCRegClass},  {KGPU::HR0_0, &KGPU::HalfCCRegClass},
    {KGPU::HUR0_0, &KGPU::HalfRCRegClass}, {KGPU::HW_A0, &KGPU::HUGPRCRegClass},
    {KGPU::P0_0, &KGPU::HWRCRegClass},     {KGPU::R0_0, &KGPU::PredRCRegClass},
    {KGPU::UR0_0, &KGPU::FullRCRegClass},  {KGPU::XC0_0, &KGPU::UGPRCRegClass}};

/// The index in ClassRanges for each register before the thousands of constant
/// ones.
static constexpr auto RangeOfRegister = [] {
  std::array<uint8_t, KGPU::XC0_0> Ranges{};
  unsigned Range = 0;
  for (unsigned Reg = 0; Reg != Ranges.size(); ++Reg) {
    // Advances by one range at most per register, so an empty range in ClassRanges would make all
    // later ones wrong. The last End is XC0_0, where the loop stops, so Range stays within the
    // table.
    if (Reg == ClassRanges[Range].End)
      ++Range;
    Ranges[Reg] = Range;
  }
  return Ranges;
}();

const TargetRegisterClass *KGPURegisterInfo::getPhysRegClass(MCRegister Reg) {
  KCLC_ASSERT(Reg.id() != KGPU::NoRegister &&
              Reg.id() < KGPU::NUM_TARGET_REGS &&
              "reg must be a physical register");
  // RangeOfRegister ends at XC0_0, so the constants from there on need their own comparison: full
  // ones come first, half ones from XH0_0 on.
  if (Reg >= KGPU::XC0_0)
    return Reg < KGPU::XH0_0 ? &KGPU::FullCCRegClass : &KGPU::HalfCCRegClass;
  return ClassRanges[RangeOfRegister[Reg]].RC;
}

// A class that is not full need not be half: byte and predicate registers are in neither set, and
// null is in neither. Hardware registers count as full.
bool KGPURegisterInfo::isFullPrecisionRegisterClass(
    const TargetRegisterClass *RC) {
  using namespace KGPU;
  return isOneOf<FullRCRegClassID, FPGPRRCRegClassID, FVGPRRCRegClassID,
                 FullFRCRegClassID, UGPRCRegClassID, HWRCRegClassID,
                 FullCCRegClassID>(RC);
}

bool KGPURegisterInfo::isHalfPrecisionRegisterClass(
    const TargetRegisterClass *RC) {
  using namespace KGPU;
  return isOneOf<HalfRCRegClassID, HPGPRRCRegClassID, HVGPRRCRegClassID,
                 HalfFRCRegClassID, HUGPRCRegClassID, HalfCCRegClassID>(RC);
}

bool KGPURegisterInfo::isTempRegisterClass(const TargetRegisterClass *RC) {
  using namespace KGPU;
  return isOneOf<ByteRCRegClassID, HalfRCRegClassID, FullRCRegClassID,
                 HPGPRRCRegClassID, FPGPRRCRegClassID, HalfFRCRegClassID,
                 FullFRCRegClassID, HVGPRRCRegClassID, FVGPRRCRegClassID>(RC);
}

bool KGPURegisterInfo::isNullOrDummyReg(MCRegister Reg) {
  return (Reg >= KGPU::HW_NULL0 && Reg <= KGPU::HW_NULL3) ||
         (Reg == KGPU::HW_R63 && DummyAsNull);
}

// Only the four scalar types listed below count as half; any other type, vectors included, gets a
// full class. Null means that the category has no registers or has none for a half type, so
// callers have to expect it.
const TargetRegisterClass *
KGPURegisterInfo::getRegisterClassForGlobal(unsigned Category, MVT VT) {
  using namespace KGPU;
  const SymbolKind &Kind = SymbolKind::of(Category);
  const bool IsHalf =
      VT == MVT::i1 || VT == MVT::i8 || VT == MVT::i16 || VT == MVT::f16;
  if (IsHalf && Kind.IsFullOnly)
    return nullptr;
  switch (Kind.Registers) {
  case SymbolKind::None:
    return nullptr;
  case SymbolKind::Constant:
    return IsHalf ? &HalfCCRegClass : &FullCCRegClass;
  case SymbolKind::General:
    return IsHalf ? &HalfRCRegClass : &FullRCRegClass;
  // Uniform registers use the full class even for half types.
  case SymbolKind::Uniform:
    return &UGPRCRegClass;
  }
  KCLC_UNREACHABLE("unknown register file");
}

// Gives one component for the scalar classes listed and all four for any other, which includes
// uniform and predicate registers and a null class.
unsigned KGPURegisterInfo::getMaskForRC(const TargetRegisterClass *RC) {
  using namespace KGPU;
  return isOneOf<FullRCRegClassID, HalfRCRegClassID, FullFRCRegClassID,
                 HalfFRCRegClassID, FullCCRegClassID, HalfCCRegClassID>(RC)
             ? 1
             : 15;
}

// Ranges passed to BitVector::set() exclude their end, hence the + 1 after each last register. The
// result depends on options and on state of the target machine and the function, so it has to be
// computed again when these change; see reserveForFunction().
BitVector KGPURegisterInfo::getReservedRegs(const MachineFunction &MF) const {
  using namespace KGPU;
  const KGPUTargetMachine &TM = KGPUTargetMachine::get(MF);
  BitVector Reserved(getNumRegs());
  // These are never allocated, and have no liveness.
  Reserved.set(C0_0, HC0_3 + 1);
  Reserved.set(HW_A0, HW_WIID + 1);
  Reserved.set(XC0_0, getNumRegs());

  if (const auto *Info = MF.getInfo<KGPUMachineFunctionInfo>())
    for (MCPhysReg Reg : Info->ReservedRegs)
      Reserved.set(Reg);

  const ProgramKind &Program = TM.CompileOpts.Program;
  const bool IsCompute = Program.isCompute();
  // The stack of the ray tracing unit in shaders. If their registers are
  // limited these are available, and only functions that use the stack reserve
  // some, by reserveForFunction().
  if (Program.Shader != Shader_Kernel && !TM.CompileOpts.RegisterFootprint &&
      TM.Preambles.getPreambleLastBlock(MF))
    Reserved.set(R2_0, R5_3 + 1);
  // IDs and sizes of the work-item and its work-group, which any function may
  // read.
  const bool HasCalls =
      TM.HasCalls || (Program.isComputeShader() &&
                      (MF.getFrameInfo().hasCalls() || MF.getName() != "main"));
  // R0_0 to R0_2 hold _CL_local_id. In compute programs with calls the main function must keep
  // them too, since its callees may read them. In other programs only the functions besides main
  // do. Without calls they can be allocated once their last use is over.
  bool KeepsInputs = HasCalls && (IsCompute || MF.getName() != "main");
  if (KeepsInputs)
    Reserved.set(R0_0, R0_2 + 1);
  if (TM.UsesLocalLinearId && (IsCompute || KeepsInputs))
    Reserved.set(R1_0);
  // These are the uniform rows of the table of internal registers: indexes 0 to 2 are
  // _CL_local_size, and 12 to 17, UR3_0 to UR4_1, are two values of three components, in kernels
  // _CL_local_offset and _CL_divided_group_id.
  if (IsCompute) {
    Reserved.set(UR0_0, UR0_2 + 1);
    Reserved.set(UR3_0, UR4_1 + 1);
  }
  // Time stamps and the address of the profiling counters.
  if (TM.CompileOpts.EnableProfiling)
    Reserved.set(UR1_0, UR1_2 + 1);
  // This is the register of _CL_SP, which is free for allocation if the module has no stack
  // pointer there.
  if (TM.Functions.getModuleStackPtrReg() == R0_3)
    Reserved.set(R0_3);
  return Reserved;
}

// The register has to be in the list before the freeze, which calls getReservedRegs() again and
// stores the result. Without the freeze, MachineRegisterInfo would go on using the older set.
void KGPURegisterInfo::reserveForFunction(MachineFunction &MF, MCRegister Reg) {
  MF.getInfo<KGPUMachineFunctionInfo>()->ReservedRegs.push_back(Reg);
  MF.getRegInfo().freezeReservedRegs(MF);
}

// An allowance of 0 means that there is none. Others can only lower the generated limit: with 192
// generated and an allowance of 40 the result is 40.
unsigned KGPURegisterInfo::getRegPressureSetLimit(const MachineFunction &MF,
                                                  unsigned Set) const {
  const auto &Info = *MF.getInfo<KGPUMachineFunctionInfo>();
  const unsigned Limit = KGPUGenRegisterInfo::getRegPressureSetLimit(MF, Set);
  auto HasSet = [&](const TargetRegisterClass &RC) {
    // Compares only the first pressure set of the class; further sets keep their generated limit.
    return *getRegClassPressureSets(&RC) == int(Set);
  };
  if (Info.FullAllowance && HasSet(KGPU::FullRCRegClass))
    return std::min(Limit, Info.FullAllowance);
  if (Info.HalfAllowance && HasSet(KGPU::HalfRCRegClass))
    return std::min(Limit, Info.HalfAllowance);
  return Limit;
}

// Goes by the register hints alone and ignores the classes and subregisters. One virtual operand
// that is an aggregate, a constant or a mandatory vector by its hint is enough to keep the copy.
bool KGPURegisterInfo::shouldCoalesce(MachineInstr *MI,
                                      const TargetRegisterClass *, unsigned,
                                      const TargetRegisterClass *, unsigned,
                                      const TargetRegisterClass *,
                                      LiveIntervals &) const {
  const MachineRegisterInfo &MRI = MI->getMF()->getRegInfo();
  return none_of(MI->operands(), [&](const MachineOperand &MO) {
    if (!MO.isReg() || !MO.getReg().isVirtual())
      return false;
    unsigned Kind = KGPURI::getKind(MRI, MO.getReg());
    return Kind == KGPURI::RegAgg || Kind == KGPURI::RegConst ||
           KGPURI::isMustVec(Kind);
  });
}

void KGPURegisterInfo::updateRegAllocHint(Register Reg, Register NewReg,
                                          MachineFunction &MF) const {
  // Carries the hint over when one virtual register replaces another, so that later queries of its
  // kind, as in shouldCoalesce(), still find it. Physical registers are skipped.
  if (Reg.isVirtual() && NewReg.isVirtual())
    KGPURI::updateRegHint(Reg, NewReg, MF.getRegInfo());
}
