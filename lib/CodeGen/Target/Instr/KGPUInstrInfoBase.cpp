//===- KGPUInstrInfoBase.cpp - Map machine to hardware operands -----------===//

#include "CodeGen/Target/Instr/KGPUInstrInfoBase.h"
#include "llvm/IR/Constants.h"

using namespace llvm;

// Each layout begins with the numbers of destinations and sources, followed by
// an ISAOperandSlot for each of them.
#include "KGPULayouts.inc"

const uint32_t *KGPUInstrInfoBase::getLayout(InstrKind K) {
  // Bits 51 to 62 of TSFlags are an index into Layouts, counted in words and not in layouts.
  // Generic opcodes don't carry it, so the switch below picks their layout by opcode.
  if (LLVM_LIKELY(!K.isGeneric()))
    return &Layouts[K.getDesc().TSFlags >> 51 & 0xFFF];
  switch (K.getOpcode()) {
  case TargetOpcode::COPY:
  case TargetOpcode::COPY_TO_REGCLASS:
    return &Layouts[CopyLayout];
  case TargetOpcode::EXTRACT_SUBREG:
  case TargetOpcode::INSERT_SUBREG:
  case TargetOpcode::IMPLICIT_DEF:
  case TargetOpcode::SUBREG_TO_REG:
  case TargetOpcode::REG_SEQUENCE:
    return &Layouts[ResultLayout];
  default:
    return &Layouts[0];
  }
}

ArrayRef<ISAOperandSlot> KGPUInstrInfoBase::getISAOpdSizeList(InstrKind K) {
  const uint32_t *Layout = getLayout(K);
  // The words are reinterpreted as slots in place, so both must have the same size. With one
  // destination and two sources, words 0 and 1 are the counts and words 2 to 4 are the slots.
  static_assert(sizeof(ISAOperandSlot) == sizeof(*Layout));
  return {reinterpret_cast<const ISAOperandSlot *>(Layout + 2),
          size_t(Layout[0] + Layout[1])};
}

//===----------------------------------------------------------------------===//
// Locations
//===----------------------------------------------------------------------===//

static ISAOperandLoc getLoc(ISAOperandSlot Slot) {
  ISAOperandLoc Loc;
  // An absent operand keeps First and End at -1, so its size() is 0 and its First must not be used
  // as an operand number.
  if (Slot.type() == ISA_ABSENT)
    return Loc;
  Loc.First = Slot.first();
  // End is exclusive: a slot with first 1 and size 2 covers operands 1 and 2 and gives End 3.
  Loc.End = Slot.first() + Slot.size();
  Loc.Type = Slot.type();
  return Loc;
}

// Settles an overloaded source by looking at its first machine operand. This has to happen before
// decode(), which treats ISA_REG_OR_IMM as unreachable.
static void resolveType(ISAOperandLoc &Loc, const MachineInstr &MI) {
  if (Loc.Type != ISA_REG_OR_IMM)
    return;
  const MachineOperand &MO = MI.getOperand(Loc.First);
  KCLC_ASSERT((MO.isReg() || MO.isImm()) && "Bad overloading!");
  Loc.Type = MO.isReg() ? ISA_REGISTER : ISA_IMMEDIATE;
}

// An N past the last destination gives an absent location instead of an error, so callers may
// probe. The same holds for sources.
ISAOperandLoc KGPUInstrInfoBase::getISADstOpdLoc(InstrKind K, unsigned N) {
  return N < getNumISADstOpds(K) ? getLoc(getISAOpdSizeList(K)[N])
                                 : ISAOperandLoc();
}

ISAOperandLoc KGPUInstrInfoBase::getISASrcOpdLoc(InstrKind K, unsigned N) {
  // Slots of sources follow those of destinations: with one destination, source 0 is slot 1.
  return N < getNumISASrcOpds(K)
             ? getLoc(getISAOpdSizeList(K)[getNumISADstOpds(K) + N])
             : ISAOperandLoc();
}

ISAOperandLoc KGPUInstrInfoBase::getISASrcOpdLoc(const MachineInstr &MI,
                                                 unsigned N) {
  ISAOperandLoc Loc = getISASrcOpdLoc(InstrKind(MI), N);
  resolveType(Loc, MI);
  return Loc;
}

unsigned KGPUInstrInfoBase::getISAOpdForLoc(InstrKind K, unsigned OpNo,
                                            bool *IsFirst) {
  ArrayRef<ISAOperandSlot> Slots = getISAOpdSizeList(K);
  unsigned N = 0;
  // Subtracts the size of each slot until the rest falls inside one; slots of size 0 are passed
  // over. With sizes 1, 2 and 1, OpNo 2 leaves 1 in slot 1, so N is 1 and IsFirst false. OpNo 4
  // leaves 0 after the last slot: N is 3 and IsFirst true, so IsFirst only tells something if N is
  // a valid slot.
  for (; N != Slots.size() && OpNo >= Slots[N].size(); ++N)
    OpNo -= Slots[N].size();
  if (IsFirst)
    *IsFirst = OpNo == 0;
  return N;
}

//===----------------------------------------------------------------------===//
// Decoding
//===----------------------------------------------------------------------===//

unsigned KGPUInstrInfoBase::getDestRptVal(const MachineInstr &MI) {
  // Other instructions return 0 without a look at the field, whatever their modifier word
  // contains. IBARY is the one opcode accepted outside these classes.
  switch (InstrKind(MI).getClass()) {
  case KIC_MOV:
  case KIC_ALU2:
  case KIC_ALU3:
  case KIC_EFU:
    break;
  default:
    if (MI.getOpcode() != KGPU::IBARY)
      return 0;
  }
  return Mod::Rpt.get(getModifierVal(MI));
}

// An absent operand yields the default set, with kind None and no elements.
static MachOpdSet decode(const MachineInstr &MI, ISAOperandLoc Loc) {
  MachOpdSet Set;
  switch (Loc.Type) {
  case ISA_ABSENT:
    break;
  case ISA_IMMEDIATE:
    KGPUInstrInfoBase::parseISAImmediateOperand(Set, MI, Loc);
    break;
  case ISA_REGISTER:
    KGPUInstrInfoBase::parseISARegisterOperand(Set, MI, Loc);
    break;
  case ISA_MEMORY:
    KGPUInstrInfoBase::parseISAMemoryOperand(Set, MI, Loc);
    break;
  case ISA_REG_OR_IMM:
    KCLC_UNREACHABLE("Invalid TD operand type");
  }
  return Set;
}

MachOpdSet KGPUInstrInfoBase::getISADstOpd(const MachineInstr &MI, unsigned N) {
  // The count travels in Loc, because the overload that takes a location expands the repetition
  // from there and doesn't read the modifier word.
  ISAOperandLoc Loc = getISADstOpdLoc(MI, N);
  if (InstrKind(MI).isRepeatable())
    Loc.Repeat = Mod::Rpt.get(getModifierVal(MI));
  return getISADstOpd(MI, Loc);
}

MachOpdSet KGPUInstrInfoBase::getISADstOpd(const MachineInstr &MI,
                                           ISAOperandLoc Loc) {
  MachOpdSet Set = decode(MI, Loc);
  if (!Loc.Repeat)
    return Set;
  // Elems keeps only the first register; getElem() computes the others by adding the index. A
  // count of 2 on register R gives three elements R, R+1 and R+2, which is why the operand must be
  // a single register before the expansion.
  KCLC_ASSERT(Set.NumElems == 1 &&
              "Instruction with rpt must have only scalar operands");
  Set.Kind = MachOpdSet::Reg;
  Set.NumElems = Loc.Repeat + 1;
  Set.RptRegInc = true;
  return Set;
}

MachOpdSet KGPUInstrInfoBase::getISASrcOpd(const MachineInstr &MI, unsigned N) {
  ISAOperandLoc Loc = getISASrcOpdLoc(MI, N);
  if (InstrKind(MI).isRepeatable()) {
    Loc.Repeat = Mod::Rpt.get(getModifierVal(MI));
    // The source's flag is only taken into account if there is a repeat count.
    Loc.RepeatIncrements = Loc.Repeat && getSrcRptVal(MI, N);
  }
  return getISASrcOpd(MI, Loc);
}

MachOpdSet KGPUInstrInfoBase::getISASrcOpd(const MachineInstr &MI,
                                           ISAOperandLoc Loc) {
  MachOpdSet Set = decode(MI, Loc);
  // Memory references and absent operands aren't expanded: they have no element list to step
  // through.
  if (!Loc.Repeat || Set.Kind == MachOpdSet::None ||
      Set.Kind == MachOpdSet::LocalMemory || Set.Kind == MachOpdSet::Memory)
    return Set;
  // Interpolation always reads a pair of coordinates.
  bool IsPair = Set.isReg() && MI.getOpcode() == KGPU::BARYi;
  Set.NumElems = IsPair ? 2 : Loc.Repeat + 1;
  // Exactly one of the two flags is set from here on. A floating-point immediate is always
  // broadcast, since getFPImm() asserts that RptRegInc is false. A count of 2 on a source that
  // doesn't advance gives three elements equal to the first.
  Set.RptRegInc = Loc.RepeatIncrements && Set.Kind != MachOpdSet::FPImm;
  Set.RptBroadcast = !Set.RptRegInc;
  return Set;
}

static bool isReg(const MachineOperand &MO, unsigned Reg) {
  return MO.isReg() && MO.getReg() == Reg;
}

// Relies on HW_NULL0 to HW_NULL3 having consecutive numbers.
static bool isNull(const MachineOperand &MO) {
  return MO.isReg() && MO.getReg() >= KGPU::HW_NULL0 &&
         MO.getReg() <= KGPU::HW_NULL3;
}

void KGPUInstrInfoBase::parseISARegisterOperand(MachOpdSet &Set,
                                                const MachineInstr &MI,
                                                ISAOperandLoc Loc) {
  InstrKind K(MI);
  unsigned End = Loc.End;
  // Recognizes a trailing pair of A0 and an immediate offset. The size is checked first, so that
  // End - 2 can't lie before the operand.
  if (Loc.size() >= 2 && MI.getOperand(End - 1).isImm() &&
      isReg(MI.getOperand(End - 2), KGPU::HW_A0)) {
    bool IsLocal = Loc.size() == 2 &&
                   (K.has(KGPU::MOV::SrcLocal) ||
                    K.hasAny(KGPU::ALU2::Src0Local | KGPU::ALU2::Src1Local) ||
                    K.hasAny(KGPU::ALU3::Src0Local | KGPU::ALU3::Src2Local));
    if (IsLocal || Loc.size() >= 3) {
      Set.Relative = true;
      Set.RelOffset = MI.getOperand(End - 1).getImm();
      // Drops the pair, so that the loop below doesn't take the offset for a register. Operands 1
      // to 3 with A0 in 2 leave only operand 1.
      End -= 2;
    }
    if (IsLocal) {
      // A local access has no registers to list: NumElems stays 0 and only the offset describes
      // it.
      Set.Kind = MachOpdSet::LocalMemory;
      return;
    }
  }
  // For these moves A0 can be the first machine operand. End isn't changed here, so A0 isn't
  // dropped from the elements.
  if (K.is(KGPU::FMOVSra, KGPU::HFMOVSra, KGPU::HIMOVSra, KGPU::IMOVSra) &&
      isReg(MI.getOperand(Loc.First), KGPU::HW_A0))
    Set.Relative = true;

  Set.Kind = MachOpdSet::Reg;
  Set.FirstOpd = Loc.First;
  for (unsigned I = Loc.First; I != End; ++I) {
    const MachineOperand &MO = MI.getOperand(I);
    // Null registers before the first real one are skipped, and one after it ends the list. NULL,
    // R1, R2, NULL gives R1 and R2, with FirstOpd at R1. If all are null, the kind is still Reg
    // but NumElems is 0, so check it before calling getReg(0).
    if (Set.Elems.empty()) {
      if (isNull(MO))
        continue;
      Set.FirstOpd = I;
    } else if (isNull(MO)) {
      break;
    }
    // A frame index stands for the stack pointer. Register number 0 ends the list.
    Register Reg = MO.isFI() ? Register(KGPU::HW_SP) : MO.getReg();
    if (!Reg)
      break;
    Set.Elems.push_back(Reg);
  }
  Set.NumElems = Set.Elems.size();
}

/// Whether the immediate at \p OpNo is an address in local memory.
static bool isDirectLocal(InstrKind K, unsigned OpNo) {
  // Operand 1 is matched against the flags of source 0, later operands against those of the second
  // or third source.
  if (OpNo == 1)
    return K.has(KGPU::MOV::SrcDirect) || K.has(KGPU::ALU2::Src0Direct) ||
           K.has(KGPU::ALU3::Src0Direct);
  return OpNo > 1 &&
         (K.has(KGPU::ALU2::Src1Direct) || K.has(KGPU::ALU3::Src2Direct));
}

void KGPUInstrInfoBase::parseISAImmediateOperand(MachOpdSet &Set,
                                                 const MachineInstr &MI,
                                                 ISAOperandLoc Loc) {
  // The address goes to RelOffset while Relative stays false, which distinguishes a direct access
  // from one through A0. NumElems stays 0.
  if (Loc.size() == 1 && isDirectLocal(MI, Loc.First)) {
    Set.Kind = MachOpdSet::LocalMemory;
    Set.RelOffset = MI.getOperand(Loc.First).getImm();
    return;
  }
  for (unsigned I = Loc.First; I != unsigned(Loc.End); ++I) {
    const MachineOperand &MO = MI.getOperand(I);
    switch (MO.getType()) {
    case MachineOperand::MO_Immediate:
      Set.Kind = MachOpdSet::Imm;
      // Elements have 32 bits, so the upper half of the value is lost. -1 is stored as 0xFFFFFFFF,
      // and getImm() returns it as -1 again.
      Set.Elems.push_back(MO.getImm());
      break;
    case MachineOperand::MO_FPImmediate:
      // Pointers don't fit into Elems, so they go to a fixed array that shares its storage with
      // the block, the global address and the memory reference.
      KCLC_ASSERT(I - Loc.First < std::size(Set.FPElems));
      Set.Kind = MachOpdSet::FPImm;
      Set.FPElems[I - Loc.First] = MO.getFPImm();
      break;
    case MachineOperand::MO_MachineBasicBlock:
      Set.Kind = MachOpdSet::Block;
      Set.MBB = MO.getMBB();
      break;
    case MachineOperand::MO_GlobalAddress:
      Set.Kind = MachOpdSet::Global;
      Set.Address = {MO.getGlobal(), int32_t(MO.getOffset())};
      break;
    default:
      KCLC_UNREACHABLE("Unknown immediate operand type");
    }
  }
  Set.NumElems = Loc.size();
  Set.FirstOpd = Loc.First;
}

void KGPUInstrInfoBase::parseISAMemoryOperand(MachOpdSet &Set,
                                              const MachineInstr &MI,
                                              ISAOperandLoc Loc) {
  KCLC_ASSERT(Loc.size() >= 2 &&
              "Memory operand must have two or more components");
  const MachineOperand &Base = MI.getOperand(Loc.First);
  const MachineOperand &Index = MI.getOperand(Loc.First + 1);
  // With only two components, Index and Offset are the same machine operand. An immediate then is
  // the offset and fails the isReg() test below; a register is the index, and the offset is 0.
  const MachineOperand &Offset = MI.getOperand(Loc.End - 1);
  Set.Kind = MachOpdSet::Memory;
  Set.NumElems = 1;
  Set.FirstOpd = Loc.First;
  Set.Mem = {KGPU::HW_FR, 0, Offset.isImm() ? int32_t(Offset.getImm()) : 0, -1,
             false};
  // A stack slot keeps HW_FR as its base, and its index operand is ignored.
  if (Base.isFI()) {
    Set.Mem.FrameIndex = Base.getIndex();
    return;
  }
  Set.Mem.Base = Base.getReg();
  // A null register in this place means that there is no index.
  if (Index.isReg() && !isNull(Index)) {
    Set.Mem.Index = Index.getReg();
    Set.Mem.HasIndex = true;
  }
}

//===----------------------------------------------------------------------===//
// Decoded operands
//===----------------------------------------------------------------------===//

const ConstantFP *MachOpdSet::getFPImm(unsigned I) const {
  KCLC_ASSERT(!RptRegInc && "RptRegInc is only for registers");
  KCLC_ASSERT((RptBroadcast || I < NumElems) && "idx is out of range");
  // A broadcast immediate is stored once. A repeat count of 5 gives six elements, more than the
  // array holds, so each index must map to entry 0.
  return FPElems[RptBroadcast ? 0 : I];
}
