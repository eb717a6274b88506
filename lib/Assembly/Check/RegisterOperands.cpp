//===- RegisterOperands.cpp - Check registers and count their use ---------===//

#include "Assembly/Check/InstructionAnalyzer.h"

using namespace llvm;
using namespace llvm::KGPU::Asm;

namespace {
/// A register file, as the letters before a register's number select it.
struct RegisterFile {
  // None if the letters name only an address space. Such a type must be refused before Type is
  // dereferenced.
  Optional<RegisterType> Type;
  Optional<MemoryType> Memory; ///< The address space if an address follows.
  Precision Width = Precision::None;
  /// For messages. First and End count registers of four components.
  const char *Name = nullptr;
  // End is exclusive. Both are multiplied by 4 when a register is given as a scalar number, so 48
  // GPRs are r0.x to r47.w or the scalars 0 to 191.
  unsigned First = 0, End = 0;
};
} // namespace

/// Indexed by AsmRegisterType.
static constexpr RegisterFile Files[] = {
    {RegisterType::Gpr, None, Precision::Full, "GPR", 0, 48},
    {RegisterType::Gpr, None, Precision::Half, "GPR", 0, 48},
    {RegisterType::Constant, MemoryType::Constant, Precision::Full, "Full", 0,
     512},
    {RegisterType::Constant, None, Precision::Half, "Half", 0, 1024},
    {RegisterType::UniformGpr, None, Precision::Full, "uGPR", 48, 56},
    {RegisterType::UniformGpr, None, Precision::Half, "uGPR", 48, 56},
    {RegisterType::LMBroadcast, MemoryType::Local, Precision::Full,
     "LM-broadcast", 0, 64},
    {RegisterType::LMBroadcast, None, Precision::Half, "LM-broadcast", 0, 64},
    {RegisterType::Predicate, MemoryType::Private},
    {RegisterType::UniformPredicate, None},
    {RegisterType::Address, None},
    {None, MemoryType::Generic},
    {None, MemoryType::Global},
    {RegisterType::RenderTarget, None, Precision::None, "Render target", 0, 8},
    {RegisterType::Dummy, None},
    {None, None}};

// The index isn't checked: the rows of Files must stay in the order of the enumerators, with one
// row for each.
static const RegisterFile &getFile(AsmRegisterType Type) {
  return Files[unsigned(Type)];
}

Precision llvm::KGPU::Asm::getPrecision(AsmRegisterType Type) {
  return getFile(Type).Width;
}

Optional<MemoryType> llvm::KGPU::Asm::getMemoryType(AsmRegisterType Type) {
  return getFile(Type).Memory;
}

StringRef llvm::KGPU::Asm::getName(Precision Width) {
  return Width == Precision::Half ? "half" : "full";
}

StringRef llvm::KGPU::Asm::getName(MemoryType Type) {
  static constexpr StringLiteral Names[] = {"Local", "Global", "Private",
                                            "Constant", "Generic"};
  return Names[unsigned(Type)];
}

/// Whether \p R is r63.x, the deprecated name of the dummy register dr63.x.
static bool isOldDummy(const AsmRegister &R) {
  return R.Type == AsmRegisterType::R && R.Index == 63 && R.Component &&
         R.Component->Value == 0;
}

// Handles the types with rules of their own in the switch; the others go on to the range in Files.
bool InstructionAnalyzer::validateRegister(const AsmRegister &R,
                                           TextSpan Span) {
  if (R.Swizzle)
    return fail(Span, Messages::SwizzledRegister);
  const unsigned Index = R.Index;
  const unsigned Component = R.Component ? R.Component->Value : 0;
  const RegisterFile &File = getFile(R.Type);
  switch (R.Type) {
  case AsmRegisterType::Gen:
    return fail(Span, Messages::GenericMemoryAsRegister);
  case AsmRegisterType::G:
    return fail(Span, Messages::GlobalMemoryAsRegister);
  case AsmRegisterType::Cb:
    return fail(Span, Messages::BufferAsRegister);
  case AsmRegisterType::P:
  case AsmRegisterType::Up:
    // Index 0 is the only predicate of either kind.
    return !Index || fail(Span, Messages::NoSuchPredicate);
  case AsmRegisterType::A:
    if (Index > 1)
      return fail(Span, Messages::NoSuchAddressRegister);
    if (!R.Component)
      return true;
    // The component may not exceed the register's number: a0.x, a1.x and a1.y get past this test,
    // a0.y fails. Even an accepted component is reported through check().
    return Component <= Index
               ? check(R.Component->Span, Messages::AddressComponent, Index)
               : fail(R.Component->Span, Messages::WrongAddressComponent,
                      Index);
  case AsmRegisterType::Dr:
    if (!R.Component)
      return fail(Span, Messages::DummyWithoutComponent);
    if (Component)
      return fail(Span, Messages::WrongDummyComponent);
    return Index == 63 || fail(Span, Messages::NoSuchDummy);
  default:
    break;
  }
  // Has to precede the range test, which would refuse r63.x because the general registers end at
  // 47.
  if (isOldDummy(R))
    return check(Span, Messages::OldDummy);
  // With a component, Index counts vectors, otherwise scalars. A uniform register thus lies in 48
  // to 55 if it has a component and in 192 to 223 if it has none.
  const unsigned Scale = R.Component ? 1 : 4;
  const unsigned First = File.First * Scale, End = File.End * Scale;
  if (First <= Index && Index < End)
    return true;
  if (File.Type == RegisterType::Constant)
    return fail(Span, Messages::NoSuchConstant, File.Name, End);
  return fail(Span, Messages::NoSuchRegister, File.Name,
              R.Component ? "vector" : "scalar", First, End);
}

bool InstructionAnalyzer::getRegister(const AsmRegister &R, TextSpan Span,
                                      RegisterOperand &Result) {
  if (!validateRegister(R, Span))
    return false;
  const RegisterFile &File = getFile(R.Type);
  // Type can be dereferenced because validateRegister() has refused the rows without one: the
  // address spaces by their own cases, the last row because its range from 0 to 0 is empty.
  Result = {isOldDummy(R) ? RegisterType::Dummy : *File.Type, File.Width,
            /*Relative=*/false, uint32_t(R.Index)};
  // Converts to a count of components: r2.y becomes 2 * 4 + 1 = 9. A scalar number is such a count
  // already, and an address register keeps its plain number.
  if (R.Component && Result.Type != RegisterType::Address)
    Result.Index = R.Index * 4 + R.Component->Value;
  return true;
}

// Both ends of each range are inclusive. All of them contain 0, which getRelativeRegister() relies
// on when no offset is given.
static bool isInRange(unsigned Generation, RegisterType Type, int64_t Offset) {
  if (Generation <= Mk4)
    return Offset >= -512 && Offset <= 511;
  if (Generation == Mk5 || Type == RegisterType::Constant)
    return Offset >= 0 && Offset <= 1023;
  return Offset >= 0 && Offset <= 255;
}

// Chooses the message by the same cases as isInRange(); a change of the ranges there has to be
// repeated here.
static const Message &getRangeMessage(unsigned Generation, RegisterType Type) {
  if (Generation <= Mk4)
    return Messages::OffsetBeforeMk5;
  if (Generation == Mk5)
    return Messages::OffsetOnMk5;
  if (Type == RegisterType::Constant)
    return Messages::ConstantOffset;
  return Type == RegisterType::Gpr ? Messages::RegisterOffset
                                   : Messages::LocalOffset;
}

bool InstructionAnalyzer::getRelativeRegister(const AsmRelativeRegister &R,
                                              TextSpan Span,
                                              RegisterOperand &Result) {
  if (!R.IndexRegister)
    return fail(Span, Messages::RelativeWithoutA0);
  const Token<AsmRegister> &Base = *R.IndexRegister;
  // Validated first so that a malformed index register gets its own message; the next test then
  // narrows the choice to a0.
  if (!validateRegister(Base.Value, Base.Span))
    return false;
  if (Base.Value.Type != AsmRegisterType::A || Base.Value.Index)
    return fail(Base.Span, Messages::RelativeWithoutA0);
  if (R.Component)
    return fail(R.Component->Span, Messages::RelativeComponent);
  const RegisterFile &File = getFile(R.Type);
  // Without a register file, the row may still name an address space, which allows a more precise
  // message. The test also guards the dereferences of Type below.
  if (!File.Type)
    return File.Memory
               ? fail(Span, Messages::MemoryAsRegister, getName(*File.Memory))
               : fail(Span, Messages::UnknownRegisterType);
  if (*File.Type != RegisterType::Gpr && *File.Type != RegisterType::Constant &&
      *File.Type != RegisterType::LMBroadcast)
    return fail(Span, A.Generation == Mk6 ? Messages::NoRelativeAccess
                                          : Messages::NoRelativeAccessYet);
  const int64_t Offset = R.Offset ? R.Offset->Value : 0;
  // R.Offset is set whenever this fails, since a missing offset counts as 0 and 0 is in range.
  if (!isInRange(A.Generation, *File.Type, Offset))
    return fail(R.Offset->Span, getRangeMessage(A.Generation, *File.Type));
  // A negative offset wraps around in the unsigned Index: -4 is stored as 0xFFFFFFFC and has to be
  // read as signed again.
  Result = {*File.Type, File.Width, /*Relative=*/true, uint32_t(Offset)};
  return true;
}

// Raises the count of used registers to cover R and the Extra registers that follow it. Counts are
// in components and kept apart for half and full: r2.y with an Extra of 3 has the Index 9 and
// needs 13. Width decides which count is raised, not the width in R.
bool InstructionAnalyzer::countRegisterUse(const RegisterOperand &R,
                                           Precision Width, TextSpan Span,
                                           unsigned Extra, StringRef Name) {
  constexpr unsigned NumGeneral = 192, NumFullConstants = 2048;
  // The Index of a relative register is only an offset from a0 and says nothing about the highest
  // register used. The types other than general registers and constants have no count here.
  if (R.Relative ||
      (R.Type != RegisterType::Gpr && R.Type != RegisterType::Constant))
    return true;
  const bool IsHalf = Width == Precision::Half;
  auto &Used =
      R.Type == RegisterType::Gpr ? A.GeneralRegisters : A.ConstantRegisters;
  unsigned Limit = NumGeneral;
  if (R.Type == RegisterType::Constant)
    Limit = IsHalf ? 2 * NumFullConstants : NumFullConstants;
  unsigned &Count = IsHalf ? Used.Half : Used.Full;
  // Computed in 64 bits so that a large Index can't wrap around and look small.
  const uint64_t Needed = uint64_t(R.Index) + Extra + 1;
  if (Needed <= Count)
    return true;
  // The count is raised even beyond the limit. Later uses up to the same register then return
  // early above and don't repeat the message.
  Count = Needed;
  return Needed <= Limit ||
         check(Span, Messages::TooManyRegisters,
               IsHalf ? "half GPRs" : "full GPRs", R.Index, Name, Extra, Limit);
}
