//===- LoadsAndStores.cpp - Check plain loads and stores ------------------===//

#include "Assembly/Check/Analyses.h"
#include "Assembly/Check/Memory/LDSTAnalyzer.h"
#include "Assembly/Encode/Sources.h"

using namespace llvm;
using namespace llvm::KGPU::Asm;

using F = CInstrIsaLDST;

namespace {
// Checks loads and stores whose operands name memory or registers directly, together with
// prefetches and block loads, and encodes them into the instruction word. For the plain forms, the
// attributes of the operation decide whether an operand must be an address or can be a register:
// analyzeDst() asks for Writes and analyzeSource() for Reads. These steps leave the registers in
// Data and the immediate element count in Count, and countData() must run after them because it
// needs both. The ray stack and vertex variants run the plain analysis and then restrict the
// count, while the remaining variants read their operands themselves.
class SimpleAnalyzer : LDSTAnalyzer {
public:
  using LDSTAnalyzer::LDSTAnalyzer;
  bool analyze();
  bool analyzeRayStack();
  bool analyzeVertexLoad();
  bool analyzeSharedStore();
  bool analyzePrefetch();
  bool analyzeBlockLoad();

private:
  bool begin(unsigned NumOperands);
  bool getAddress(const Operand &O, MemoryType Type, MemoryAddress &M);
  bool analyzeDst(const Operand &O);
  bool analyzeSource(const Operand &O);
  bool analyzeCount(const Operand &O);
  bool countData(const Optional<RegisterOperand> &R, TextSpan Span);
  bool getShared(unsigned Number, int64_t First, const Message &Wrong,
                 const Message &OutOfRange, int64_t &Value);
  bool getUniform(const AsmRegister &R, TextSpan Span, const Message &Wrong,
                  BitField Field);
  bool analyzeBlockAddress(const Operand &O);

  /// The registers that are loaded or stored.
  Optional<RegisterOperand> Data[2];
  // Stays empty if the number of elements is given by a register, so comparisons with a fixed
  // number are false then.
  Optional<int64_t> Count;
};
} // namespace

//===----------------------------------------------------------------------===//
// Address encoding
//===----------------------------------------------------------------------===//

/// Writes as many low bits of \p Value as \p Field has.
static void put(uint64_t &Word, BitField Field, uint64_t Value) {
  // High bits are dropped without a diagnostic, so ranges have to be checked before. In a field of
  // 4 bits, 0x12 is stored as 2.
  Field.set(Word, Value & Field.max());
}

/// Encodes the fields that source and destination addresses with an index
/// register share: the high bits of a constant base, and bit 8 of the offset.
static void encodeIndexedBase(uint64_t &Word, const MemoryAddress &M) {
  // Only the part above the low 8 bits goes here: an offset of 256 gives 1, one of 255 gives 0.
  // The callers store the low part in a field of their own.
  put(Word, F::OffsetBit8, M.Offset >> 8);
  const bool IsConstant = M.Base->Type == RegisterType::Constant;
  put(Word, F::ConstBase, IsConstant);
  // The index of a constant base can need more than 8 bits: 300 >> 8 is 1. For other bases the
  // field is written as 0.
  put(Word, F::ConstBaseHi, IsConstant ? M.Base->Index >> 8 : 0);
}

static void encodeSourceAddress(uint64_t &Word, const MemoryAddress &M,
                                unsigned Generation) {
  if (M.Base)
    put(Word, F::Src0Addr, getRegisterNumber(*M.Base));
  put(Word, F::Src0Rel, M.Base.hasValue());
  // Without an index, the offset gets the wide source field. Mk4 takes this form for a nonzero
  // offset, too.
  if (!M.Index || (Generation == Mk4 && M.Offset)) {
    // Without a base, the offset is an absolute address.
    if (!M.Base)
      F::Src0Imm.set(Word, 1);
    put(Word, F::Src0Wide, M.Offset);
    return;
  }
  // With an index, the index register takes the place of source 0 and the offset moves to DstAddr.
  // This is why a destination address can't use that field at the same time.
  put(Word, F::DstAddr, M.Offset);
  put(Word, F::Src0, getRegisterNumber(*M.Index));
  encodeIndexedBase(Word, M);
}

static void encodeDstAddress(uint64_t &Word, const MemoryAddress &M,
                             unsigned Generation) {
  if (M.Base)
    put(Word, F::DstAddr, getRegisterNumber(*M.Base));
  put(Word, F::DstRel, M.Base.hasValue());
  if (!M.Index || (Generation == Mk4 && M.Offset)) {
    // Mirrors the source side: DstMode marks an absolute address, as Src0Imm does there.
    if (!M.Base)
      F::DstMode.set(Word, 1);
    // The offset is split over two fields: for 0x123, Src0Hi gets 0x123 >> 8 = 1 and Dst gets the
    // low bits. Src0Hi belongs to the source, so analyzeDst() limits the offset to Dst when the
    // source is an address as well.
    put(Word, F::Dst, M.Offset);
    put(Word, F::Src0Hi, M.Offset >> 8);
    return;
  }
  // The indexed form puts the offset into Src0Addr, the opposite of the source side, where it goes
  // to DstAddr.
  put(Word, F::Dst, getRegisterNumber(*M.Index));
  put(Word, F::Src0Addr, M.Offset);
  encodeIndexedBase(Word, M);
}

/// Encodes the constant registers that a load (\p IsLoad) or a store writes.
static void encodeConstantAddress(uint64_t &Word, const MemoryAddress &M,
                                  bool IsLoad) {
  // Both forms keep the low bits in Dst but differ in where the 4 high bits go: loads use the
  // start of DstAddr, stores use bits 9 to 12. For 0x345, the high field gets 3.
  constexpr BitField LoadHigh{F::DstAddr.First, 4}, StoreHigh{9, 4};
  put(Word, F::DstRel, M.IsInA1);
  put(Word, F::Dst, M.Offset);
  put(Word, IsLoad ? LoadHigh : StoreHigh, M.Offset >> 8);
}

//===----------------------------------------------------------------------===//
// Plain loads and stores
//===----------------------------------------------------------------------===//

bool SimpleAnalyzer::begin(unsigned NumOperands) {
  return analyzeCommonPrefixes() && analyzeModifiers() &&
         expectOperands(NumOperands);
}

bool SimpleAnalyzer::analyze() {
  // Registers are counted last because the number used depends on the third operand, which is not
  // known while the first two are analyzed.
  return begin(3) && analyzeDst(S.Operands[0]) &&
         analyzeSource(S.Operands[1]) && analyzeCount(S.Operands[2]) &&
         countData(Data[0], S.Operands[0].Span) &&
         countData(Data[1], S.Operands[1].Span);
}

bool SimpleAnalyzer::countData(const Optional<RegisterOperand> &R,
                               TextSpan Span) {
  // An empty R means that the operand was an address or an immediate, and there is nothing to
  // count. The third argument is the number of registers beyond the first, so a count of 4 passes
  // 3. A count in a register passes 0, as its value is unknown here.
  return !R || countRegisterUse(*R, getWidth(), Span,
                                Count ? unsigned(*Count) - 1 : 0,
                                Count ? "element count" : "");
}

//===----------------------------------------------------------------------===//
// Operands
//===----------------------------------------------------------------------===//

bool SimpleAnalyzer::getAddress(const Operand &O, MemoryType Type,
                                MemoryAddress &M) {
  // The indexed form takes precedence over the kind of memory.
  if (Op.get(Attr::Indexed))
    return getIndexedAddress(O, M);
  switch (Type) {
  case MemoryType::Local:
    return getLocalAddress(O, M);
  case MemoryType::Constant:
    // Operations that load to the constant file get the strict parser for constant addresses,
    // others the general one.
    return Op.get(Attr::ToConstants) ? getStrictConstantAddress(O, M)
                                     : getConstantAddress(O, M);
  default:
    return getBaseAddress(O, M);
  }
}

bool SimpleAnalyzer::analyzeDst(const Operand &O) {
  if (!expectNoFlags(O, Messages::OnlyDestinationWithFlags))
    return false;
  // The attribute holds a MemoryType as a number. Its presence means that the destination has to
  // be an address in that memory; without it, the destination has to be a register.
  if (const Optional<unsigned> Written = Op.get(Attr::Writes)) {
    const auto Type = MemoryType(*Written);
    MemoryAddress M;
    if (getOperandMemory(O) != Type)
      return fail(O.Span, Messages::WrongTargetMemory, getName(Type));
    if (!getAddress(O, Type, M))
      return false;
    // The offset in the destination has fewer bits if the source is an address,
    // too.
    if (Op.get(Attr::Reads) && !Op.get(Attr::ToConstants) &&
        !expectInRange(M.Offset, 0, F::Dst.max(), O.Span, "Target offset"))
      return false;
    if (Type == MemoryType::Constant)
      encodeConstantAddress(Word, M, Op.get(Attr::ToConstants).hasValue());
    else
      encodeDstAddress(Word, M, A.Generation);
    return true;
  }
  const auto *Named = O.as<AsmRegister>();
  if (!Named)
    return fail(O.Span, Messages::TargetNoRegister);
  // Engaging Data[0] gives getRegister() an object to fill and makes countData() count this
  // operand later.
  if (!getRegister(*Named, O.Span, engage(Data[0])))
    return false;
  F::Dst.set(Word, getRegisterNumber(*Data[0]));
  return true;
}

bool SimpleAnalyzer::analyzeSource(const Operand &O) {
  if (!expectNoSourceFlags(O, 0))
    return false;
  // Works like Writes in analyzeDst(): if present, the source has to be an address in this memory,
  // otherwise it is a register or a number.
  if (const Optional<unsigned> Read = Op.get(Attr::Reads)) {
    const auto Type = MemoryType(*Read);
    MemoryAddress M;
    if (getOperandMemory(O) != Type)
      return fail(O.Span, Messages::WrongSourceMemory, getName(Type));
    if (!getAddress(O, Type, M))
      return false;
    encodeSourceAddress(Word, M, A.Generation);
    return true;
  }
  if (const auto *Named = O.as<AsmRegister>()) {
    if (!getRegister(*Named, O.Span, engage(Data[1])))
      return false;
    F::Src0.set(Word, getRegisterNumber(*Data[1]));
    return true;
  }
  const Optional<int64_t> Value = getNumber(O);
  if (!Value)
    return fail(O.Span, Messages::NoRegisterOrNumber);
  F::Src0Imm.set(Word, 1);
  // Masking keeps the low bits, so that a negative number fits the field: -1 sets all of its bits.
  F::Src0.set(Word, *Value & F::Src0.max());
  return true;
}

/// Checks the number of elements, an immediate or a register.
bool SimpleAnalyzer::analyzeCount(const Operand &O) {
  const bool IsVector = Op.get(Attr::NoSharing).hasValue();
  FlagNames Seen;
  // The one flag accepted is (nSH), at most once and just for operations with the NoSharing
  // attribute. Further down it is also refused if the count is a register.
  for (const OperandModifierToken &Flag : O.Modifiers) {
    if (Flag.Name != OperandModifier::NSH)
      return fail(Flag.Span, Messages::UnknownCountFlag);
    if (!expectOnce(Seen, Flag.Span, Messages::RepeatedSourceFlag, "(nSH)"))
      return false;
    if (!IsVector)
      return fail(Flag.Span, Messages::NoSharingMode);
  }
  // The assignment is intended: it keeps the number for countData() and for the variants that
  // restrict it, and tests whether there is one.
  if ((Count = getNumber(O))) {
    F::Src1Imm.set(Word, 1);
    // Loads to constant registers encode the number minus 1.
    const int64_t Value = *Count - (Op.get(Attr::ToConstants) ? 1 : 0);
    // Vector operations have their own field for the count. The value stored is the reduced one: a
    // load of 4 elements to constant registers stores 3.
    const BitField Field = IsVector ? F::Count : F::Src1;
    Word |= (Value & Field.max()) << Field.First;
    if (!Seen.empty())
      F::NoSharing.set(Word, 1);
    // The range applies to the number as written, not to the reduced value, and a number outside 1
    // to 4 goes through check() and not fail().
    return !IsVector || (*Count >= 1 && *Count <= 4) ||
           check(O.Span, Messages::CountOutOfRange);
  }
  if (!Seen.empty()) // Only encoded for an immediate.
    return fail(O.Span, Messages::UnknownCountFlag);
  // Count is empty from here on, so countData() assumes no additional registers.
  const auto *Named = O.as<AsmRegister>();
  RegisterOperand R;
  // Names without a precision are turned away before getRegister() resolves them.
  if (!Named || getPrecision(Named->Type) == Precision::None)
    return fail(O.Span, Messages::NoCount);
  if (!getRegister(*Named, O.Span, R))
    return false;
  // The register overlaps the bits of Count.
  Word |= uint64_t(getRegisterNumber(R)) << F::Src1.First;
  // The word has been changed by now, but a false result rejects the instruction anyway.
  return R.isGeneral() || fail(O.Span, Messages::NoCount);
}

//===----------------------------------------------------------------------===//
// Special cases
//===----------------------------------------------------------------------===//

bool SimpleAnalyzer::analyzeRayStack() {
  // A count in a register leaves Count empty, which differs from 3, so it is reported just like a
  // wrong number.
  return analyze() && (Count == int64_t(3) ||
                       check(S.Operands[2].Span, Messages::WrongStackSize));
}

bool SimpleAnalyzer::analyzeVertexLoad() {
  // Unlike the stack size, a count other than 1 or 3 ends in fail(). This includes a count in a
  // register.
  return analyze() && (Count == int64_t(1) || Count == int64_t(3) ||
                       fail(S.Operands[2].Span, Messages::WrongVertexCount));
}

/// Gets an offset or size in the part of the constant file that all kernels
/// share.
bool SimpleAnalyzer::getShared(unsigned Number, int64_t First,
                               const Message &Wrong, const Message &OutOfRange,
                               int64_t &Value) {
  // Sources are numbered from 0 but follow the destination, so source 0 is operand 1.
  const Operand &O = S.Operands[Number + 1];
  const bool IsMk6 = A.Generation >= Mk6;
  // First moves both ends of the range: an offset (First = 0) may be 0 to 127 before Mk6 and 0 to
  // 159 since, a size (First = 1) 1 to 128 and 1 to 160.
  const int64_t Last = (IsMk6 ? 159 : 127) + First;
  if (!expectNoSourceFlags(O, Number))
    return false;
  const Optional<int64_t> Given = getNumber(O);
  if (!Given)
    return fail(O.Span, Wrong, Number);
  Value = *Given;
  return (Value >= First && Value <= Last) ||
         check(O.Span, OutOfRange, Number, First, Last,
               IsMk6 ? "since" : "before");
}

bool SimpleAnalyzer::analyzeSharedStore() {
  if (!begin(3))
    return false;
  const Operand &DstOperand = S.Operands[0];
  if (!expectNoFlags(DstOperand, Messages::OnlyDestinationWithFlags))
    return false;
  MemoryAddress M;
  if (getOperandMemory(DstOperand) != MemoryType::Constant)
    return fail(DstOperand.Span, Messages::TargetNoConstantMemory);
  // Both values are filled in by the getShared() calls below, and are read only if all of these
  // succeed.
  int64_t Source, Size;
  if (!getConstantAddress(DstOperand, M) ||
      !getShared(0, 0, Messages::NoSharedNumber, Messages::SharedOutOfRange,
                 Source) ||
      !getShared(1, 1, Messages::NoSharedNumber, Messages::SharedOutOfRange,
                 Size))
    return false;
  encodeConstantAddress(Word, M, /*IsLoad=*/false);
  F::Src0Imm.set(Word, 1);
  // An out-of-range number is just passed to check() in getShared(), so the value is still masked
  // to the field. The size below is stored as written, not minus 1.
  F::Src0.set(Word, Source & F::Src0.max());
  F::Src1Imm.set(Word, 1);
  F::Src1.set(Word, Size & F::Src1.max());
  return true;
}

bool SimpleAnalyzer::analyzePrefetch() {
  if (!begin(2))
    return false;
  // A prefetch has no destination: the address is source 0 and the size is source 1, hence the
  // numbers passed to expectNoSourceFlags().
  const Operand &Address = S.Operands[0], &Size = S.Operands[1];
  if (!expectNoSourceFlags(Address, 0))
    return false;
  MemoryAddress M;
  if (getOperandMemory(Address) != MemoryType::Global)
    return fail(Address.Span, Messages::SourceNoMemory, "global");
  if (!getBaseAddress(Address, M) || !expectNoSourceFlags(Size, 1))
    return false;
  encodeSourceAddress(Word, M, A.Generation);
  const Optional<int64_t> Value = getNumber(Size);
  if (!Value)
    return fail(Size.Span, Messages::NoPrefetchSize);
  F::Src1Imm.set(Word, 1);
  F::Src1.set(Word, *Value & F::Src1.max());
  // The range is tested after encoding, and numbers outside 1 to 128 go through check().
  return (*Value >= 1 && *Value <= 128) ||
         check(Size.Span, Messages::PrefetchSizeOutOfRange);
}

//===----------------------------------------------------------------------===//
// Blocks of local memory
//===----------------------------------------------------------------------===//

bool SimpleAnalyzer::getUniform(const AsmRegister &Named, TextSpan Span,
                                const Message &Wrong, BitField Field) {
  RegisterOperand R;
  if (!getRegister(Named, Span, R))
    return false;
  // Encoding comes before the test of the type. That does no harm, as a wrong register makes the
  // whole analysis return false.
  Field.set(Word, getRegisterNumber(R));
  return (R.Type == RegisterType::UniformGpr && R.Width == Precision::Full) ||
         fail(Span, Wrong);
}

bool SimpleAnalyzer::analyzeBlockLoad() {
  // begin() can't be used because it expects a fixed number of operands, while this form has 3 or
  // 4.
  if (!analyzeCommonPrefixes() || !analyzeModifiers())
    return false;
  const unsigned NumOperands = S.Operands.size();
  if (NumOperands != 3 && NumOperands != 4)
    return fail(S.span(), Messages::NotThreeOrFourOperands, NumOperands);
  // Taking the last operand covers both forms: source 1 is operand 2 if the address is a register,
  // and operand 3 if a separate base precedes it.
  const Operand &DstOperand = S.Operands[0], &Last = S.Operands.back();
  if (!expectNoFlags(DstOperand, Messages::OnlyDestinationWithFlags))
    return false;
  const auto *Named = DstOperand.as<AsmRegister>();
  RegisterOperand Dst, Source1;
  if (!Named)
    return fail(DstOperand.Span, Messages::DestinationNoRegister);
  // Block loads have no element count, so the destination counts as a single register of the
  // instruction's width.
  if (!getRegister(*Named, DstOperand.Span, Dst) ||
      !countRegisterUse(Dst, getWidth(), DstOperand.Span) ||
      !analyzeBlockAddress(S.Operands[1]) || !expectNoSourceFlags(Last, 1))
    return false;
  F::Dst.set(Word, getRegisterNumber(Dst));
  const auto *LastNamed = Last.as<AsmRegister>();
  if (!LastNamed)
    return fail(Last.Span, Messages::SourceNoRegister, 1);
  if (!getRegister(*LastNamed, Last.Span, Source1))
    return false;
  F::Src1.set(Word, getRegisterNumber(Source1));
  // Any uniform register will do here, without the full precision that getUniform() demands of the
  // base.
  return Source1.Type == RegisterType::UniformGpr ||
         fail(Last.Span, Messages::SourceNotUniform);
}

/// Checks the address of a block load: a register, or an immediate with the
/// register as a separate operand.
bool SimpleAnalyzer::analyzeBlockAddress(const Operand &O) {
  const unsigned NumOperands = S.Operands.size();
  if (!expectNoFlags(O, Messages::MemoryWithFlags))
    return false;
  if (getOperandMemory(O) != MemoryType::Local)
    return fail(O.Span, Messages::SourceNoMemory, "local");
  // The cast can be dereferenced because the operand has just been found to be an access to local
  // memory.
  const auto &M = *O.as<MemoryAccess>();
  if (M.OffsetRegister || M.Shift)
    return fail(O.Span, Messages::BlockWithIndex);
  // The two forms exclude each other: either a register or a number stands in the brackets.
  if (M.Base && M.Offset)
    return fail(O.Span, Messages::BlockWithOffset);
  // With the register in the brackets, a fourth operand would have no meaning, and the register
  // itself goes into Src0.
  if (M.Base)
    return (NumOperands == 3 ||
            fail(S.span(), Messages::TooManyBlockOperands, NumOperands)) &&
           getUniform(M.Base->Value, M.Base->Span,
                      Messages::BlockBaseNotUniform, F::Src0);
  if (A.Generation < Mk5)
    return fail(ArchitectureSupport{Mk5, Mk6}, O.Span, Messages::NoBlockNumber);
  F::Src0Imm.set(Word, 1);
  // Src0 now holds the number, which is why the base register from operand 2 is encoded in
  // Src0Addr instead.
  F::Src0.set(Word, M.Offset->Value & F::Src0.max());
  if (NumOperands != 4)
    return fail(S.span(), Messages::TooFewBlockOperands, NumOperands);
  const Operand &Base = S.Operands[2];
  if (!expectNoSourceFlags(Base, 0))
    return false;
  const auto *Named = Base.as<AsmRegister>();
  return Named ? getUniform(*Named, Base.Span, Messages::BlockSourceNotUniform,
                            F::Src0Addr)
               : fail(Base.Span, Messages::BlockSourceNotUniform);
}

// Defines one entry point per variant. Each call builds a new analyzer, so Data and Count start
// out empty for every instruction.
#define ANALYSIS(NAME, STEP)                                                   \
  bool llvm::KGPU::Asm::NAME(AsmAnalyzer &A, const AsmInstruction &S,          \
                             ShaderInstruction &I) {                           \
    return SimpleAnalyzer(A, S, I).STEP();                                     \
  }
ANALYSIS(analyze_ldst_simple, analyze)
ANALYSIS(analyze_ldst_raystk, analyzeRayStack)
ANALYSIS(analyze_ldst_ldlv, analyzeVertexLoad)
ANALYSIS(analyze_ldst_stsc, analyzeSharedStore)
ANALYSIS(analyze_ldst_prefetch, analyzePrefetch)
ANALYSIS(analyze_ldst_ldlblk, analyzeBlockLoad)
