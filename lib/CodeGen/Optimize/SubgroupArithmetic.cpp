//===- SubgroupArithmetic.cpp - Reductions and scans over lanes -----------===//
//
// A uniform register collects the result. Newer chips combine the lanes of a
// cluster in a tree first, so that a loop only visits the clusters; on others
// it visits every lane:
//
//   Before:  Total = identity                 Before:  Total = identity
//   Visit:   one lane goes on, the others              Running = tree(value)
//            to Next                          Visit:   X = Total op Running
//            X = Total op value                        a cluster leaves, but
//            Total = X, leave for After                for its last lane
//   Next:    back to Visit                             Total = X
//   After:                                             others back to Visit
//                                             After:
//
// Machine code is in SSA form here. A register that is written more than once
// has one definition, and what writes it counts as a use.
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

/// What the instruction for one kind of value works with.
struct ValueKind {
  unsigned Pseudo;
  unsigned Column; ///< of the operations
  unsigned Copy;
  bool Half;
  bool Pair; ///< a 64-bit integer, its low half first
};

constexpr ValueKind Kinds[] = {
    {IPSEUDO_SUBG_ARITH, 0, IMOVrr, false, false},
    {FPSEUDO_SUBG_ARITH, 1, FMOVrr, false, false},
    {HIPSEUDO_SUBG_ARITH, 2, HIMOVrr, true, false},
    {HFPSEUDO_SUBG_ARITH, 3, HFMOVrr, true, false},
    {LPSEUDO_SUBG_ARITH, 0, IMOVrr, false, true},
};

/// A row for each SubGroupOperation: of integers, floats, half integers and
/// half floats.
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
    KGPU::keepFlowAnalyses(AU);
    MachineFunctionPass::getAnalysisUsage(AU);
  }
  bool runOnMachineFunction(MachineFunction &MF) override;
};

/// Expands one instruction.
class Expansion {
public:
  explicit Expansion(MachineInstr &MI);

  void byClusters();
  void byLanes();

private:
  /// A register, or two for a 64-bit integer.
  using Value = std::array<Register, 2>;
  /// Where the next instruction goes.
  struct Place {
    MachineBasicBlock &MBB;
    MachineBasicBlock::iterator Before;
    Place(MachineBasicBlock &MBB) : MBB(MBB), Before(MBB.end()) {}
    Place(MachineBasicBlock &MBB, MachineBasicBlock::iterator Before)
        : MBB(MBB), Before(Before) {}
  };

  Value getOperand(unsigned N) const;
  Value create(const TargetRegisterClass *RC) const;
  Register createFull() const {
    return MRI.createVirtualRegister(&FullRCRegClass);
  }
  template <typename... Operand>
  Register emit(Place At, unsigned Opcode, Register Dst,
                Operand... Operands) const;
  template <typename... Operand>
  void emitFlow(Place At, unsigned Opcode, Operand... Operands) const;

  Value combine(Place At, Value A, Value B) const;
  Register multiply(Place At, Register A, Register B, Register Addend) const;
  Value combinePairs(Place At, Value A, Value B) const;
  Value multiplyPairs(Place At, Value A, Value B) const;
  Value chooseOfPairs(Place At, Value A, Value B) const;
  Value broadcast(Place At, Value V, int Cluster) const;

  void createTotal(Place At);
  Value readTotal(Place At) const;
  Value readTotalOnce(Place At) const;
  void writeTotal(Place At, Value V) const;
  void readTotalDirectly(MachineBasicBlock &After, Register Result) const;
  void finish(MachineBasicBlock &After, Value Running, Value Before) const;
  MachineBasicBlock *createBehind(MachineBasicBlock &MBB) const;

  MachineInstr &MI;
  MachineFunction &MF;
  MachineRegisterInfo &MRI;
  const TargetInstrInfo &TII;
  const DebugLoc DL;
  const ValueKind &Kind;
  SubGroupScan Scan;
  SubGroupOperation Operation;
  unsigned Opcode;
  /// Half values stay halves in the total where there are such registers.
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
  // From the end, so that every instruction moves once.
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
Register Expansion::emit(Place At, unsigned Opcode, Register Dst,
                         Operand... Operands) const {
  MachineInstrBuilder B = BuildMI(At.MBB, At.Before, DL, TII.get(Opcode), Dst);
  (addOperand(B, Operands), ...);
  B.addImm(Mod::Default);
  return Dst;
}

template <typename... Operand>
void Expansion::emitFlow(Place At, unsigned Opcode, Operand... Operands) const {
  MachineInstrBuilder B = BuildMI(At.MBB, At.Before, DL, TII.get(Opcode));
  (addOperand(B, Operands), ...);
  B.addImm(Mod::Default);
}

/// 0 is the result, 1 the identity, 2 this lane's value.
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

/// A * B + Addend, from products of halves.
Register Expansion::multiply(Place At, Register A, Register B,
                             Register Addend) const {
  const Register Low = Addend ? emit(At, UMAD16rrr, createFull(), A, B, Addend)
                              : emit(At, UMULLrr, createFull(), A, B);
  const Register Middle = emit(At, IMADSH16rrr, createFull(), A, B, Low);
  return emit(At, IMADSH16rrr, createFull(), B, A, Middle);
}

Expansion::Value Expansion::combine(Place At, Value A, Value B) const {
  if (Kind.Pair)
    return combinePairs(At, A, B);
  if (Opcode == PSEUDO_IMUL32rr)
    return {multiply(At, A[0], B[0], Register())};
  const auto *RC = Kind.Half ? &HalfRCRegClass : &FullRCRegClass;
  return {emit(At, Opcode, MRI.createVirtualRegister(RC), A[0], B[0])};
}

Expansion::Value Expansion::multiplyPairs(Place At, Value A, Value B) const {
  // The product of the low words in four parts, by halves of the factors.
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

/// The smaller or the larger one.
Expansion::Value Expansion::chooseOfPairs(Place At, Value A, Value B) const {
  enum Condition { Less = 0, Greater = 2, Equal = 4 };
  const int Wanted = Opcode == IMAXrr || Opcode == UMAXrr ? Greater : Less;
  const unsigned CompareHigh =
      Opcode == IMAXrr || Opcode == IMINrr ? ICMP32rr : UCMP32rr;
  const Register Low = emit(At, UCMP32rr, createFull(), A[0], B[0], Wanted),
                 High = emit(At, CompareHigh, createFull(), A[1], B[1], Wanted),
                 Same =
                     emit(At, UCMP32rr, createFull(), A[1], B[1], int(Equal)),
                 First = emit(At, ANDG32rrr, createFull(), Low, Same, High);
  return {emit(At, BSELECTrrr, createFull(), A[0], First, B[0]),
          emit(At, BSELECTrrr, createFull(), A[1], First, B[1])};
}

Expansion::Value Expansion::combinePairs(Place At, Value A, Value B) const {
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
    return chooseOfPairs(At, A, B);
  default:
    return {emit(At, Opcode, createFull(), A[0], B[0]),
            emit(At, Opcode, createFull(), A[1], B[1])};
  }
}

/// In each cluster, gives the upper half of the lanes what the last active one
/// of the lower half has. The others, and lanes above none, get the identity.
Expansion::Value Expansion::broadcast(Place At, Value V, int Cluster) const {
  const Value Identity = getOperand(1);
  const auto *RC = Kind.Half ? &HalfRCRegClass : &FullRCRegClass;
  Value Result;
  for (unsigned I = 0; I < (Kind.Pair ? 2 : 1); ++I) {
    const MachineInstr &Number = *MRI.getVRegDef(Identity[I]);
    const Register First = MRI.createVirtualRegister(RC);
    if (Number.getNumOperands() >= 2 && !Number.getOperand(1).isReg())
      emit(At, Number.getOpcode(), First, Number.getOperand(1));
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

void Expansion::createTotal(Place At) {
  const Value Identity = getOperand(1);
  Total = create(Kind.Half && !WidensTotal ? &HUGPRCRegClass : &UGPRCRegClass);
  for (unsigned I = 0; I < (Kind.Pair ? 2 : 1); ++I)
    emit(At, CREATE_REGr, Total[I], Identity[I], TotalCopy);
}

Expansion::Value Expansion::readTotal(Place At) const {
  Value Result =
      create(Kind.Half && !WidensTotal ? &HalfRCRegClass : &FullRCRegClass);
  for (unsigned I = 0; I < (Kind.Pair ? 2 : 1); ++I)
    emit(At, READ_REG, Result[I], Total[I], TotalCopy);
  if (WidensTotal)
    Result[0] = emit(At, CVTr, MRI.createVirtualRegister(&HalfRCRegClass),
                     Result[0], FullToHalf);
  return Result;
}

/// For one operation, before the next write.
Expansion::Value Expansion::readTotalOnce(Place At) const {
  const bool IsOneInstruction =
      !Kind.Pair && !WidensTotal && Opcode != PSEUDO_IMUL32rr;
  return IsOneInstruction ? Total : readTotal(At);
}

void Expansion::writeTotal(Place At, Value V) const {
  if (WidensTotal)
    V[0] = emit(At, CVTr, createFull(), V[0], HalfToFull);
  for (unsigned I = 0; I < (Kind.Pair ? 2 : 1); ++I)
    emitFlow(At, WRITE_REG, Total[I], V[I], TotalCopy,
             int(MRI.getRegClass(Total[I])->getID()));
}

/// Arithmetic behind the loop reads the total in place of its copy \p Result.
/// The total must not live across a call: it would have to leave its register,
/// and there is no memory that all lanes share.
void Expansion::readTotalDirectly(MachineBasicBlock &After,
                                  Register Result) const {
  for (MachineInstr &Reader : After) {
    if (Reader.isCall() || Reader.isInlineAsm())
      return;
    if (KGPUInstrInfo::getInstrClass(Reader) == KIC_ALU2)
      for (MachineOperand &Use : Reader.explicit_uses())
        if (Use.isReg() && Use.getReg() == Result)
          Use.setReg(Total[0]);
  }
}

/// \p Before is the combination without this lane, for an exclusive scan.
void Expansion::finish(MachineBasicBlock &After, Value Running,
                       Value Before) const {
  const Place At(After, After.getFirstNonPHI());
  const Value Dst = getOperand(0);
  if (Scan == ScanAll && !Kind.Pair && !WidensTotal)
    readTotalDirectly(After, Dst[0]);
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

MachineBasicBlock *Expansion::createBehind(MachineBasicBlock &MBB) const {
  MachineBasicBlock *New = MF.CreateMachineBasicBlock(MBB.getBasicBlock());
  MF.insert(std::next(MBB.getIterator()), New);
  return New;
}

void Expansion::byClusters() {
  const int Largest =
      getTargetFeatureFlag(KF_SUPPORTS_WAVELEVEL_BROADCASTACTIVE) ? 32 : 8;
  MachineBasicBlock *After = MI.getParent();
  MachineBasicBlock &Start = *std::prev(After->getIterator());
  MachineBasicBlock *Visit = createBehind(Start), *Rest = createBehind(*Visit);
  Start.replaceSuccessor(After, Visit);
  Visit->addSuccessor(After);
  Visit->addSuccessor(Rest);
  Rest->addSuccessor(Visit);
  Rest->addSuccessor(After);

  Value Running = getOperand(2), Before = {};
  for (int Cluster = 2; Cluster <= Largest; Cluster *= 2) {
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
  emitFlow(*Visit, GETLAST, Largest, After);
  writeTotal(*Rest, Running);
  emitFlow(*Rest, GETONE, Visit);
  finish(*After, Running, Before);
}

void Expansion::byLanes() {
  MachineBasicBlock *After = MI.getParent();
  MachineBasicBlock &Start = *std::prev(After->getIterator());
  MachineBasicBlock *Visit = createBehind(Start), *One = createBehind(*Visit),
                    *Next = createBehind(*One);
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
