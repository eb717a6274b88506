//===- LDSTAnalyzer.cpp - Base class of load and store checks -------------===//

#include "Assembly/Check/Memory/LDSTAnalyzer.h"

using namespace llvm;
using namespace llvm::KGPU::Asm;

using F = CInstrIsaLDST;

//===----------------------------------------------------------------------===//
// Data types
//===----------------------------------------------------------------------===//

void LDSTAnalyzer::setDataType(LDSTDataType Type) {
  // u64 shares the encoding of u8, s64 that of s8.
  static constexpr uint8_t Codes[] = {0, 1, 2, 3, 4, 5, 6, 6, 7, 7};
  // Both are kept because the encoded type alone is ambiguous: u64 has index 7 and u8 index 6, yet
  // both get code 6. hasWideData() and getWidth() therefore read DataType, not the word.
  DataType = Type;
  F::LdstType.set(Word, Codes[unsigned(Type)]);
}

Precision LDSTAnalyzer::getWidth() const {
  // Relies on the order of LDSTDataType, where types in full registers have odd values: u32 is 3
  // and full, u8 is 6 and half. u64 is 7 and also full; its second register is left to
  // hasWideData().
  return unsigned(DataType) & 1 ? Precision::Full : Precision::Half;
}

bool LDSTAnalyzer::hasWideData() const {
  return DataType == LDSTDataType::U64 || DataType == LDSTDataType::S64;
}

bool LDSTAnalyzer::analyzeDataType(const Modifier &M) {
  // The modifier's value indexes both tables and is cast to LDSTDataType, so the three orders have
  // to agree.
  static constexpr Attr Types[] = {Attr::F16, Attr::F32, Attr::U16, Attr::U32,
                                   Attr::S16, Attr::S32, Attr::U8,  Attr::U64,
                                   Attr::S8,  Attr::S64};
  static constexpr StringLiteral Names[] = {"f16", "f32", "u16", "u32", "s16",
                                            "s32", "u8",  "u64", "s8",  "s64"};
  const ModifierUse Use = findUse(ModifierKind::LoadStore, M);
  // Callers with modifiers of their own look those up first, so what isn't found here is unknown.
  if (!Use)
    return fail(M.Span, Messages::UnknownModifier);
  if (!expectOneModifier(Use, M) ||
      (Op.get(Attr::DataType) && !check(M.Span, Messages::UnexpectedType)))
    return false;
  encodeModifier(Use, M);
  setDataType(LDSTDataType(Use.Value));
  const Attr Needed = Types[Use.Value];
  return accepts(Needed) || check(Op.getSupport(Needed), M.Span,
                                  Messages::UnsupportedType, Names[Use.Value]);
}

bool LDSTAnalyzer::analyzeModifiers() {
  for (const Modifier &M : S.Modifiers)
    if (!analyzeDataType(M))
      return false;
  // Set after the loop, so the opcode's fixed type wins over a written one that check() let
  // through. The test is for presence, so type 0, f16, counts as well.
  if (const Optional<unsigned> Type = Op.get(Attr::DataType)) {
    setDataType(LDSTDataType(*Type));
    return true;
  }
  return getTypeModifier() || fail(S.span(), Messages::NoLDSTType);
}

//===----------------------------------------------------------------------===//
// Operands
//===----------------------------------------------------------------------===//

bool LDSTAnalyzer::expectOperands(unsigned Number) {
  return S.Operands.size() == Number ||
         fail(S.span(), Messages::WrongOperandCount, Number, S.Operands.size());
}

Optional<int64_t> LDSTAnalyzer::getNumber(const Operand &O) {
  const auto *L = O.as<Literal>();
  // None is no error: analyzeLane() goes on to read the operand as a register.
  if (!L || L->Type != Literal::Decimal || L->Half)
    return None;
  return int64_t(L->Value);
}

Optional<MemoryType> LDSTAnalyzer::getOperandMemory(const Operand &O) {
  const auto *M = O.as<MemoryAccess>();
  if (!M || !M->Type)
    return None;
  return getMemoryType(*M->Type);
}

//===----------------------------------------------------------------------===//
// Addresses
//===----------------------------------------------------------------------===//

bool LDSTAnalyzer::getBase(const MemoryAccess &M,
                           Optional<RegisterOperand> &Base) {
  // Callers test M.Base first, since it is read here without a test. With wide addresses the flag
  // counts one register beyond the base.
  RegisterOperand R;
  if (!getRegister(M.Base->Value, M.Base->Span, R))
    return false;
  Base = R;
  return countRegisterUse(R, Precision::Full, M.Base->Span, A.HasWideAddresses,
                          "additional count");
}

bool LDSTAnalyzer::expectNoIndex(const Operand &O) {
  // The operand has to be a memory access already; the result of as() isn't tested for null.
  const auto &M = *O.as<MemoryAccess>();
  if (M.OffsetRegister)
    return fail(M.OffsetRegister->Span, Messages::AddressWithIndex);
  return !M.Shift || fail(O.Span, Messages::AddressWithShift);
}

static bool isSigned13(int64_t Offset) {
  return Offset >= -4096 && Offset <= 4095;
}

bool LDSTAnalyzer::getBaseAddress(const Operand &O, MemoryAddress &Result) {
  const auto &M = *O.as<MemoryAccess>();
  if (!M.Base)
    return fail(O.Span, Messages::NoBase);
  if (!getBase(M, Result.Base) || !expectNoIndex(O))
    return false;
  // Result keeps its initial offset of 0.
  if (!M.Offset)
    return true;
  Result.Offset = M.Offset->Value;
  return isSigned13(Result.Offset) ||
         check(M.Offset->Span, Messages::SignedOffsetOutOfRange);
}

bool LDSTAnalyzer::getLocalAddress(const Operand &O, MemoryAddress &Result) {
  const auto &M = *O.as<MemoryAccess>();
  if (M.Base)
    return getBaseAddress(O, Result);
  // Without a base or an index the address is the offset alone, which is read untested and may use
  // 13 unsigned bits: 0 to 8191, against at most 4095 beside a base.
  if (!expectNoIndex(O))
    return false;
  Result.Offset = M.Offset->Value;
  return isUInt<13>(Result.Offset) ||
         check(M.Offset->Span, Messages::OffsetOutOfRange);
}

bool LDSTAnalyzer::getA1(const Operand &O, MemoryAddress &Result) {
  const auto &M = *O.as<MemoryAccess>();
  // A missing base is valid and leaves IsInA1 false.
  if (!M.Base)
    return true;
  const AsmRegister &Base = M.Base->Value;
  if (!validateRegister(Base, M.Base->Span))
    return false;
  Result.IsInA1 = Base.Type == AsmRegisterType::A && Base.Index == 1;
  return Result.IsInA1 || fail(M.Base->Span, Messages::BaseNotA1);
}

bool LDSTAnalyzer::getConstantOffset(const MemoryAccess &M,
                                     MemoryAddress &Result) {
  if (!M.Offset)
    return true;
  Result.Offset = M.Offset->Value;
  // Accepts 0 to 4095. A negative offset converts to a huge unsigned number and fails too.
  return isUInt<12>(Result.Offset) ||
         check(M.Offset->Span, Messages::ConstantOffsetOutOfRange);
}

bool LDSTAnalyzer::getConstantAddress(const Operand &O, MemoryAddress &Result) {
  // None differs from Constant as well, so operands that aren't memory accesses end here and the
  // later steps can dereference.
  if (getOperandMemory(O) != MemoryType::Constant)
    return fail(O.Span, Messages::NoConstantMemory);
  return getA1(O, Result) && expectNoIndex(O) &&
         getConstantOffset(*O.as<MemoryAccess>(), Result);
}

bool LDSTAnalyzer::getStrictConstantAddress(const Operand &O,
                                            MemoryAddress &Result) {
  if (getOperandMemory(O) != MemoryType::Constant)
    return fail(O.Span, Messages::NoConstantMemory);
  const auto &M = *O.as<MemoryAccess>();
  if (!getA1(O, Result) || !expectNoIndex(O))
    return false;
  // Either part may stand alone: [a1] and [4] pass, [a1 + 4] fails.
  if (M.Base && M.Offset)
    return fail(M.Offset->Span, Messages::OffsetBesideA1);
  return getConstantOffset(M, Result);
}

bool LDSTAnalyzer::getIndexedAddress(const Operand &O, MemoryAddress &Result) {
  const auto &M = *O.as<MemoryAccess>();
  const bool IsMk4 = A.Generation == Mk4;
  if (!M.Base)
    return fail(O.Span, Messages::NoBase);
  if (!getBase(M, Result.Base))
    return false;
  // On Mk4 a missing index isn't reported here, because the check further down covers every
  // address on that generation.
  if (M.OffsetRegister) {
    const Token<AsmRegister> &Index = *M.OffsetRegister;
    if (!getRegister(Index.Value, Index.Span, engage(Result.Index)) ||
        !countRegisterUse(*Result.Index, Precision::Full, Index.Span))
      return false;
  } else if (!IsMk4 && !check(O.Span, Messages::NoIndexRegister)) {
    return false;
  }
  if (M.Shift)
    return fail(O.Span, Messages::AddressWithShift);
  if (M.Offset)
    Result.Offset = M.Offset->Value;
  if (IsMk4)
    return check(O.Span, Messages::InvalidAddress);
  // Accepts 0 to 511. Without an offset, a fresh Result still holds 0 and passes, so M.Offset is
  // dereferenced only when it exists.
  return isUInt<9>(Result.Offset) ||
         check(M.Offset->Span, Messages::IndexedOffsetOutOfRange);
}
