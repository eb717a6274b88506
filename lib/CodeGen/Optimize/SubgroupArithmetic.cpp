//===- SubgroupArithmetic.cpp - Expand sub-group reductions and scans -----===//
//
// Selection emits pseudo-instructions for reductions and scans over the lanes
// of a wave. Each becomes a loop that accumulates the result in uniform
// registers, one lane per iteration (left). Newer chips combine the lanes of
// each cluster by a tree of broadcasts before the loop, which then has one
// iteration per cluster (right):
//
//   Start:  Total = identity              Start:  Running = tree(value)
//   Visit:  all lanes but one                     Total = identity
//           branch to Next                Visit:  X = Total op Running
//           X = Total op value                    all lanes of one cluster but
//           Total = X                             the last branch to After
//           branch to After               Rest:   Total = X
//   Next:   branch to Visit                       all lanes of other clusters
//   After:                                        branch to Visit
//                                         After:
//
// The function is in SSA form, except for the total: CREATE_REG is its only
// definition, and WRITE_REG, which changes it, has it as a use.
//
//===----------------------------------------------------------------------===//

#include "CodeGen/Optimize/SubgroupArithmetic.h"
#include "Chip/TargetFeatures.h"
#include "CodeGen/Target/FlowAnalyses.h"
#include "CodeGen/Target/KGPUTargetMachine.h"
#include "CodeGen/Target/SplitBlock.h"
#include "IR/Intrinsics/IntrinsicOperands.h"
#include "Passes.h"
#include "Support/Recovery.h"
#include "llvm/CodeGen/MachineFunctionPass.h"
#include "llvm/CodeGen/MachineInstrBuilder.h"

using namespace llvm;
using namespace llvm::KGPU;

namespace {

/// A type of values that can be reduced.
struct ValueKind {
  unsigned Pseudo; ///< The opcode to expand.
  unsigned Column; ///< The index in each row of Operations.
  unsigned Copy;   ///< The opcode of a move.
  bool Half;
  bool Pair; ///< A 64-bit integer in two registers, the low half first.
};

constexpr ValueKind Kinds[] = {
    {IPSEUDO_SUBG_ARITH, 0, IMOVrr, false, false},
    {FPSEUDO_SUBG_ARITH, 1, FMOVrr, false, false},
    {HIPSEUDO_SUBG_ARITH, 2, HIMOVrr, true, false},
    {HFPSEUDO_SUBG_ARITH, 3, HFMOVrr, true, false},
    {LPSEUDO_SUBG_ARITH, 0, IMOVrr, false, true},
};

/// The opcodes of each SubGroupOperation, for integers, floats, half integers
/// and half floats.
constexpr unsigned Operations[][4] = {
    {IADDrr, FADDrr, HIADDrr, HFADDrr},
    {PSEUDO_IMUL32rr, FMULrr, IMUL16rr, HFMULrr},
    {IMINrr, FMINrr, HIMINrr, HFMINrr},
    {UMINrr, FMINrr, HUMINrr, HFMINrr},
    {IMAXrr, FMAXrr, HIMAXrr, HFMAXrr},
    {UMAXrr, FMAXrr, HUMAXrr, HFMAXrr},
    {ANDrr, ANDrr, HANDrr, HANDrr},
    {ORrr, ORrr, HORrr, HORrr},
    {XORrr, XORrr, HXORrr, HXORrr},
    {ANDrr, ANDrr, HANDrr, HANDrr},
    {ORrr, ORrr, HORrr, HORrr},
    {XORrr, XORrr, HXORrr, HXORrr},
};

constexpr int HalfToFull =
    MOVCVTInstrInfo::getCVTTypes(KGPU_DT_U16, KGPU_DT_U32);
constexpr int FullToHalf =
    MOVCVTInstrInfo::getCVTTypes(KGPU_DT_U32, KGPU_DT_U16);

class SubgroupArithmetic : public MachineFunctionPass {
public:
  static char ID;
  SubgroupArithmetic() : MachineFunctionPass(ID) {}
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    KGPU::preserveFlowAnalyses(AU);
    MachineFunctionPass::getAnalysisUsage(AU);
  }
  bool runOnMachineFunction(MachineFunction &MF) override;
};

/// Expands one pseudo-instruction.
class Expansion {
public:
  explicit Expansion(MachineInstr &MI);

  void byClusters();
  void byLanes();

private:
  /// A register, or two for a 64-bit integer.
  using Value = std::array<Register, 2>;
  /// The position before which an instruction is inserted.
  struct InsertPt {
    MachineBasicBlock &MBB;
    MachineBasicBlock::iterator Before;
    InsertPt(MachineBasicBlock &MBB) : MBB(MBB), Before(MBB.end()) {}
    InsertPt(MachineBasicBlock &MBB, MachineBasicBlock::iterator Before)
        : MBB(MBB), Before(Before) {}
  };

  Value getOperand(unsigned N) const;
  Value create(const TargetRegisterClass *RC) const;
  Register createFull() const {
    return MRI.createVirtualRegister(&FullRCRegClass);
  }
  template <typename... Operand>
  Register emit(InsertPt At, unsigned Opcode, Register Dst,
                Operand... Operands) const;
  template <typename... Operand>
  void emitFlow(InsertPt At, unsigned Opcode, Operand... Operands) const;

  Value combine(InsertPt At, Value A, Value B) const;
  Register multiply(InsertPt At, Register A, Register B, Register Addend) const;
  Value combinePairs(InsertPt At, Value A, Value B) const;
  Value multiplyPairs(InsertPt At, Value A, Value B) const;
  Value selectOfPairs(InsertPt At, Value A, Value B) const;
  Value broadcast(InsertPt At, Value V, int Cluster) const;

  void createTotal(InsertPt At);
  Value readTotal(InsertPt At) const;
  Value readTotalOnce(InsertPt At) const;
  void writeTotal(InsertPt At, Value V) const;
  void foldTotalIntoUsers(MachineBasicBlock &After, Register Result) const;
  void finish(MachineBasicBlock &After, Value Running, Value Before) const;
  MachineBasicBlock *createAfter(MachineBasicBlock &MBB) const;

  MachineInstr &MI;
  MachineFunction &MF;
  MachineRegisterInfo &MRI;
  const TargetInstrInfo &TII;
  const DebugLoc DL;
  const ValueKind &Kind;
  SubGroupScan Scan;
  SubGroupOperation Operation;
  unsigned Opcode;
  /// Whether half values are accumulated in a full register, since the chip has
  /// no half uniform registers.
  bool WidensTotal;
  int TotalCopy;
  Value Total;
};

} // namespace

char SubgroupArithmetic::ID;
INITIALIZE_PASS(SubgroupArithmetic, "kgpu-subgroup-arithmetic",
                "KGPU Subgroup Arithmetic Lowering", false, false)

FunctionPass *llvm::createKGPUSubgroupArithmetic() {
  return new SubgroupArithmetic;
}

static const ValueKind *findKind(const MachineInstr &MI) {
  const auto *Kind = find_if(
      Kinds, [&](const ValueKind &K) { return K.Pseudo == MI.getOpcode(); });
  return Kind == std::end(Kinds) ? nullptr : Kind;
}

bool SubgroupArithmetic::runOnMachineFunction(MachineFunction &MF) {
  SmallVector<MachineInstr *, 8> Found;
  for (MachineBasicBlock &MBB : MF)
    for (MachineInstr &MI : MBB)
      if (findKind(MI))
        Found.push_back(&MI);
  const bool HasClusters =
      getTargetFeatureFlag(KF_SUPPORTS_ADVANCED_SUBGROUP_ARITHMETIC);
  // Bottom-up, so that each instruction moves to a new block only once.
  for (MachineInstr *MI : reverse(Found))
    splitBefore(*MI);
  for (MachineInstr *MI : Found)
    if (HasClusters)
      Expansion(*MI).byClusters();
    else
      Expansion(*MI).byLanes();
  if (Found.empty())
    return false;
  KGPU::updateFlowAnalyses(*this, MF);
  return true;
}

Expansion::Expansion(MachineInstr &MI)
    : MI(MI), MF(*MI.getMF()), MRI(MF.getRegInfo()),
      TII(*MF.getSubtarget().getInstrInfo()), DL(MI.getDebugLoc()),
      Kind(*findKind(MI)) {
  const unsigned First = Kind.Pair ? 6 : 3;
  Scan = SubGroupScan(MI.getOperand(First).getImm());
  Operation = SubGroupOperation(MI.getOperand(First + 1).getImm());
  KCLC_ASSERT(Operation < array_lengthof(Operations));
  Opcode = Operations[Operation][Kind.Column];
  WidensTotal =
      Kind.Half &&
      (!getTargetFeatureFlag(KF_SUPPORTS_HALF_UGPRS) ||
       getTargetFeatures().getWorkarounds().Mk4Errata268AllowHugprsInMovsDst());
  TotalCopy = !WidensTotal ? Kind.Copy : Kind.Copy == HFMOVrr ? FMOVrr : IMOVrr;
}

//===----------------------------------------------------------------------===//
// Instructions
//===----------------------------------------------------------------------===//

static void addOperand(MachineInstrBuilder &B, Register Reg) { B.addReg(Reg); }
static void addOperand(MachineInstrBuilder &B, int Imm) { B.addImm(Imm); }
static void addOperand(MachineInstrBuilder &B, MachineBasicBlock *MBB) {
  B.addMBB(MBB);
}
static void addOperand(MachineInstrBuilder &B, const MachineOperand &MO) {
  B.add(MO);
}

template <typename... Operand>
Register Expansion::emit(InsertPt At, unsigned Opcode, Register Dst,
                         Operand... Operands) const {
  MachineInstrBuilder B = BuildMI(At.MBB, At.Before, DL, TII.get(Opcode), Dst);
  (addOperand(B, Operands), ...);
  B.addImm(Mod::Default);
  return Dst;
}

template <typename... Operand>
void Expansion::emitFlow(InsertPt At, unsigned Opcode,
                         Operand... Operands) const {
  MachineInstrBuilder B = BuildMI(At.MBB, At.Before, DL, TII.get(Opcode));
  (addOperand(B, Operands), ...);
  B.addImm(Mod::Default);
}

/// Operand 0 is the result, 1 the identity and 2 the value of the lane.
Expansion::Value Expansion::getOperand(unsigned N) const {
  if (Kind.Pair)
    return {MI.getOperand(2 * N).getReg(), MI.getOperand(2 * N + 1).getReg()};
  return {MI.getOperand(N).getReg(), Register()};
}

Expansion::Value Expansion::create(const TargetRegisterClass *RC) const {
  const Register Low = MRI.createVirtualRegister(RC);
  return {Low, Kind.Pair ? MRI.createVirtualRegister(RC) : Register()};
}

//===----------------------------------------------------------------------===//
// Operations
//===----------------------------------------------------------------------===//

/// A * B + Addend in 32 bits, computed by 16-bit products.
Register Expansion::multiply(InsertPt At, Register A, Register B,
                             Register Addend) const {
  const Register Low = Addend ? emit(At, UMAD16rrr, createFull(), A, B, Addend)
                              : emit(At, UMULLrr, createFull(), A, B);
  const Register Middle = emit(At, IMADSH16rrr, createFull(), A, B, Low);
  return emit(At, IMADSH16rrr, createFull(), B, A, Middle);
}

Expansion::Value Expansion::combine(InsertPt At, Value A, Value B) const {
  if (Kind.Pair)
    return combinePairs(At, A, B);
  if (Opcode == PSEUDO_IMUL32rr)
    return {multiply(At, A[0], B[0], Register())};
  const auto *RC = Kind.Half ? &HalfRCRegClass : &FullRCRegClass;
  return {emit(At, Opcode, MRI.createVirtualRegister(RC), A[0], B[0])};
}

Expansion::Value Expansion::multiplyPairs(InsertPt At, Value A, Value B) const {
  // The 64-bit product of the low words consists of four 16-bit products.
  const auto MultiplyAdd = [&](Register Addend, uint64_t Halves) {
    const Register Dst = createFull();
    BuildMI(At.MBB, At.Before, DL, TII.get(UMAD32rrr), Dst)
        .addReg(A[0])
        .addReg(B[0])
        .addReg(Addend)
        .addImm(Mod::Default | Halves);
    return Dst;
  };
  const Register Lowest = emit(At, UMULLrr, createFull(), A[0], B[0]);
  const Register Middle = MultiplyAdd(Lowest, Mod::HighA);
  const Register High = MultiplyAdd(Middle, Mod::HighA | Mod::HighB);
  const Register Low = MultiplyAdd(Middle, Mod::HighB);
  const Register Top = createFull();
  BuildMI(At.MBB, At.Before, DL, TII.get(UADDHrr), Top)
      .addReg(High)
      .addReg(Low)
      .addImm(Mod::Default | Mod::HighB);
  return {emit(At, UCAT32rr, createFull(), Low, Lowest),
          multiply(At, A[1], B[0], multiply(At, A[0], B[1], Top))};
}

/// The minimum or maximum of two 64-bit integers.
Expansion::Value Expansion::selectOfPairs(InsertPt At, Value A, Value B) const {
  enum Condition { Less = 0, Greater = 2, Equal = 4 };
  const int Order = Opcode == IMAXrr || Opcode == UMAXrr ? Greater : Less;
  const unsigned CompareHigh =
      Opcode == IMAXrr || Opcode == IMINrr ? ICMP32rr : UCMP32rr;
  const Register Low = emit(At, UCMP32rr, createFull(), A[0], B[0], Order),
                 High = emit(At, CompareHigh, createFull(), A[1], B[1], Order),
                 Same =
                     emit(At, UCMP32rr, createFull(), A[1], B[1], int(Equal)),
                 First = emit(At, ANDG32rrr, createFull(), Low, Same, High);
  return {emit(At, BSELECTrrr, createFull(), A[0], First, B[0]),
          emit(At, BSELECTrrr, createFull(), A[1], First, B[1])};
}

Expansion::Value Expansion::combinePairs(InsertPt At, Value A, Value B) const {
  switch (Opcode) {
  case IADDrr: {
    const Register Low = emit(At, UADDrr, createFull(), A[0], B[0]);
    const Register Carry = emit(At, UCMP32rr, createFull(), Low, B[0], 0);
    return {Low, emit(At, ISAD32rrr, createFull(), A[1], B[1], Carry)};
  }
  case PSEUDO_IMUL32rr:
    return multiplyPairs(At, A, B);
  case IMINrr:
  case UMINrr:
  case IMAXrr:
  case UMAXrr:
    return selectOfPairs(At, A, B);
  default:
    return {emit(At, Opcode, createFull(), A[0], B[0]),
            emit(At, Opcode, createFull(), A[1], B[1])};
  }
}

/// In each cluster, broadcasts the value of the last active lane of the lower
/// half to the lanes of the upper half. Lanes of the lower half get the
/// identity, and so does an upper half whose lower half has no active lane.
Expansion::Value Expansion::broadcast(InsertPt At, Value V, int Cluster) const {
  const Value Identity = getOperand(1);
  const auto *RC = Kind.Half ? &HalfRCRegClass : &FullRCRegClass;
  Value Result;
  for (unsigned I = 0; I < (Kind.Pair ? 2 : 1); ++I) {
    const MachineInstr &Def = *MRI.getVRegDef(Identity[I]);
    const Register First = MRI.createVirtualRegister(RC);
    if (Def.getNumOperands() >= 2 && !Def.getOperand(1).isReg())
      emit(At, Def.getOpcode(), First, Def.getOperand(1));
    else
      emit(At, Kind.Copy, First, Identity[I]);
    Result[I] = MRI.createVirtualRegister(RC);
    MachineInstrBuilder B =
        BuildMI(At.MBB, At.Before, DL,
                TII.get(Kind.Half ? BRCSTACTIVE16 : BRCSTACTIVE32), Result[I])
            .addReg(V[I])
            .addImm(Cluster)
            .addImm(Mod::Default)
            .addReg(First, RegState::Implicit);
    B->tieOperands(0, B->getNumOperands() - 1);
  }
  return Result;
}

//===----------------------------------------------------------------------===//
// The total
//===----------------------------------------------------------------------===//

void Expansion::createTotal(InsertPt At) {
  const Value Identity = getOperand(1);
  Total = create(Kind.Half && !WidensTotal ? &HUGPRCRegClass : &UGPRCRegClass);
  for (unsigned I = 0; I < (Kind.Pair ? 2 : 1); ++I)
    emit(At, CREATE_REGr, Total[I], Identity[I], TotalCopy);
}

Expansion::Value Expansion::readTotal(InsertPt At) const {
  Value Result =
      create(Kind.Half && !WidensTotal ? &HalfRCRegClass : &FullRCRegClass);
  for (unsigned I = 0; I < (Kind.Pair ? 2 : 1); ++I)
    emit(At, READ_REG, Result[I], Total[I], TotalCopy);
  if (WidensTotal)
    Result[0] = emit(At, CVTr, MRI.createVirtualRegister(&HalfRCRegClass),
                     Result[0], FullToHalf);
  return Result;
}

/// Returns registers with the total, for a single operation before the next
/// write: if that is one instruction, it reads the uniform register itself.
Expansion::Value Expansion::readTotalOnce(InsertPt At) const {
  const bool IsOneInstruction =
      !Kind.Pair && !WidensTotal && Opcode != PSEUDO_IMUL32rr;
  return IsOneInstruction ? Total : readTotal(At);
}

void Expansion::writeTotal(InsertPt At, Value V) const {
  if (WidensTotal)
    V[0] = emit(At, CVTr, createFull(), V[0], HalfToFull);
  for (unsigned I = 0; I < (Kind.Pair ? 2 : 1); ++I)
    emitFlow(At, WRITE_REG, Total[I], V[I], TotalCopy,
             int(MRI.getRegClass(Total[I])->getID()));
}

/// Replaces uses of \p Result, a copy of the total, in the arithmetic after
/// the loop. Stops at calls, since uniform registers can't be spilled: there is
/// no memory that all lanes share.
void Expansion::foldTotalIntoUsers(MachineBasicBlock &After,
                                   Register Result) const {
  for (MachineInstr &User : After) {
    if (User.isCall() || User.isInlineAsm())
      return;
    if (KGPUInstrInfo::getInstrClass(User) == KIC_ALU2)
      for (MachineOperand &Use : User.explicit_uses())
        if (Use.isReg() && Use.getReg() == Result)
          Use.setReg(Total[0]);
  }
}

/// Defines the result in \p After. \p Running includes the value of the lane,
/// \p Before doesn't.
void Expansion::finish(MachineBasicBlock &After, Value Running,
                       Value Before) const {
  const InsertPt At(After, After.getFirstNonPHI());
  const Value Dst = getOperand(0);
  if (Scan == ScanAll && !Kind.Pair && !WidensTotal)
    foldTotalIntoUsers(After, Dst[0]);
  if (MRI.use_nodbg_empty(Dst[0]) && !Kind.Pair) {
    MRI.markUsesInDebugValueAsUndef(Dst[0]);
    MI.eraseFromParent();
    return;
  }
  const Value Result = Scan == ScanAll         ? readTotal(At)
                       : Scan == ScanInclusive ? Running
                                               : Before;
  for (unsigned I = 0; I < (Kind.Pair ? 2 : 1); ++I)
    emit(At, Kind.Copy, Dst[I], Result[I]);
  MI.eraseFromParent();
}

//===----------------------------------------------------------------------===//
// Loops
//===----------------------------------------------------------------------===//

MachineBasicBlock *Expansion::createAfter(MachineBasicBlock &MBB) const {
  MachineBasicBlock *New = MF.CreateMachineBasicBlock(MBB.getBasicBlock());
  MF.insert(std::next(MBB.getIterator()), New);
  return New;
}

void Expansion::byClusters() {
  const int MaxCluster =
      getTargetFeatureFlag(KF_SUPPORTS_WAVELEVEL_BROADCASTACTIVE) ? 32 : 8;
  MachineBasicBlock *After = MI.getParent();
  MachineBasicBlock &Start = *std::prev(After->getIterator());
  MachineBasicBlock *Visit = createAfter(Start), *Rest = createAfter(*Visit);
  Start.replaceSuccessor(After, Visit);
  Visit->addSuccessor(After);
  Visit->addSuccessor(Rest);
  Rest->addSuccessor(Visit);
  Rest->addSuccessor(After);

  Value Running = getOperand(2), Before = {};
  for (int Cluster = 2; Cluster <= MaxCluster; Cluster *= 2) {
    const Value Lower = broadcast(Start, Running, Cluster);
    Running = combine(Start, Lower, Running);
    if (Scan == ScanExclusive)
      Before = Cluster == 2 ? Lower : combine(Start, Lower, Before);
  }
  createTotal(Start);

  const Value SoFar = readTotalOnce(*Visit);
  Running = combine(*Visit, SoFar, Running);
  if (Scan == ScanExclusive)
    Before = combine(*Visit, SoFar, Before);
  emitFlow(*Visit, GETLAST, MaxCluster, After);
  writeTotal(*Rest, Running);
  emitFlow(*Rest, GETONE, Visit);
  finish(*After, Running, Before);
}

void Expansion::byLanes() {
  MachineBasicBlock *After = MI.getParent();
  MachineBasicBlock &Start = *std::prev(After->getIterator());
  MachineBasicBlock *Visit = createAfter(Start), *One = createAfter(*Visit),
                    *Next = createAfter(*One);
  Start.replaceSuccessor(After, Visit);
  Visit->addSuccessor(One);
  Visit->addSuccessor(Next);
  One->addSuccessor(After);
  Next->addSuccessor(Visit);

  createTotal(Start);
  emitFlow(*Visit, GETONE, Next);
  const Value Before =
      Scan == ScanExclusive ? readTotal(*One) : readTotalOnce(*One);
  const Value Running = combine(*One, Before, getOperand(2));
  writeTotal(*One, Running);
  emitFlow(*One, JUMP, After);
  emitFlow(*Next, JUMP, Visit);
  finish(*After, Running, Before);
}
