//===- AtomicAccesses.cpp - Check atomics on addresses --------------------===//

#include "Assembly/Check/Analyses.h"
#include "Assembly/Check/Memory/LDSTAnalyzer.h"
#include "Assembly/Encode/Sources.h"

using namespace llvm;
using namespace llvm::KGPU::Asm;

using F = CInstrIsaLDST;

namespace {
// Checks the modifiers and operands of an atomic on an address and encodes them into the
// instruction word as it goes. analyze() runs its steps in a fixed order: the written modifiers,
// then the defaults for absent ones, then the result, the address and the optional value. Later
// steps read what earlier ones left behind, namely the memory type, the layer bit in Src0Rel and
// DataType. The first step that returns false ends the analysis.
class AtomicAnalyzer : LDSTAnalyzer {
public:
  using LDSTAnalyzer::LDSTAnalyzer;
  bool analyze();

private:
  /// Encodings of the modifiers.
  enum Memory { Local, Global, Generic };
  enum Layer { Chip, GPU };

  bool analyzeModifier(const Modifier &M);
  bool analyzeLayer(ModifierUse Use, const Modifier &M);
  bool completeModifiers();
  unsigned getMemory() const { return given(Slot::MemoryType).Value; }

  bool analyzeResult(const Operand &O);
  bool analyzeAddress(const Operand &O);
  bool analyzeValue(const Operand &O);
  bool countData(const RegisterOperand &R, TextSpan Span);
};
} // namespace

bool AtomicAnalyzer::analyze() {
  if (!analyzeCommonPrefixes() ||
      !all_of(S.Modifiers,
              [&](const Modifier &M) { return analyzeModifier(M); }) ||
      !completeModifiers())
    return false;
  // Opcodes with the Value attribute take a third operand; the others stop after the address.
  const bool HasValue = Op.get(Attr::Value).hasValue();
  return expectOperands(HasValue ? 3 : 2) &&
         expectNoFlags(S.Operands[0], Messages::OnlyDestinationWithFlags) &&
         analyzeResult(S.Operands[0]) &&
         expectNoSourceFlags(S.Operands[1], 0) &&
         analyzeAddress(S.Operands[1]) &&
         (!HasValue || (expectNoSourceFlags(S.Operands[2], 1) &&
                        analyzeValue(S.Operands[2])));
}

//===----------------------------------------------------------------------===//
// Modifiers
//===----------------------------------------------------------------------===//

bool AtomicAnalyzer::analyzeModifier(const Modifier &M) {
  const ModifierUse Use = findUse(ModifierKind::Atomic, M);
  if (!Use)
    return analyzeDataType(M);
  // The layer is checked before it is encoded, against the memory type given by an earlier
  // modifier.
  if (!expectOneModifier(Use, M) ||
      (Use.Row->Slot == Slot::MemoryLayer && !analyzeLayer(Use, M)))
    return false;
  encodeModifier(Use, M);
  return true;
}

bool AtomicAnalyzer::analyzeLayer(ModifierUse Use, const Modifier &M) {
  const bool HasGeneric = A.Generation > Mk4;
  // Modifiers are handled in written order, so the memory type has to stand before the layer;
  // getMemory() below depends on it.
  if (!given(Slot::MemoryType))
    return fail(M.Span, Messages::LayerBeforeMemory,
                HasGeneric ? " and generic memory (gen)" : "");
  if (getMemory() == Local)
    return fail(M.Span, Messages::LayerOfLocalMemory,
                HasGeneric ? " and generic memory access (gen)" : "");
  // Local memory is ruled out by now. Global memory takes a layer on each generation, generic
  // memory only after Mk4.
  return getMemory() != Generic || HasGeneric ||
         fail(ArchitectureSupport{Mk5, Mk6}, M.Span,
              Messages::LayerOfGenericMemory);
}

bool AtomicAnalyzer::completeModifiers() {
  if (!getTypeModifier())
    return fail(S.span(), Messages::NoDataType);
  if (!given(Slot::MemoryType))
    return fail(S.span(), Messages::NoMemoryType);
  // Applies only if the opcode accepts Global64; then u64 on local or generic memory is reported.
  if (DataType == LDSTDataType::U64 && accepts(Attr::Global64) &&
      getMemory() != Global &&
      !check(getTypeModifier()->Span, Messages::WideDataNotGlobal,
             getArchitectureName(Op.getSupport(Attr::Global64).Last)))
    return false;
  if (given(Slot::MemoryLayer))
    return true;
  // GPU is the default layer. It is written even for local memory, and before analyzeResult(),
  // which reads the field back to decide whether the result can be dropped.
  F::Src0Rel.set(Word, GPU);
  return getMemory() == Local ||
         check(given(Slot::MemoryType).M->Span, Messages::NoMemoryLayer);
}

//===----------------------------------------------------------------------===//
// Operands
//===----------------------------------------------------------------------===//

bool AtomicAnalyzer::countData(const RegisterOperand &R, TextSpan Span) {
  // hasWideData() converts to 0 or 1: u32 adds no register, while u64 in r2 takes r3 as well.
  return countRegisterUse(R, Precision::Full, Span, hasWideData(),
                          "additional count");
}

bool AtomicAnalyzer::analyzeResult(const Operand &O) {
  RegisterOperand R;
  if (!getNamedRegister(O, R, Messages::WrongDestination, "a full register"))
    return false;
  F::Dst.set(Word, getRegisterNumber(R));
  // Atomics in the layer of the chip can't discard the old value.
  const bool CanDrop =
      getMemory() == Local || F::Src0Rel.get(Word) == unsigned(GPU);
  const ArchitectureSupport Support =
      CanDrop ? ArchitectureSupport{Mk5, Mk6} : ArchitectureSupport{};
  const bool AcceptsDummy = Support.contains(A.Generation);
  // Returns before countData(), so a dummy result adds nothing to the register count.
  if (R.Type == RegisterType::Dummy)
    return AcceptsDummy ||
           fail(Support, O.Span, Messages::ResultNotGeneral, "");
  if (R.Type != RegisterType::Gpr)
    return fail(O.Span, Messages::ResultNotGeneral,
                AcceptsDummy ? " or the dummy register" : "");
  return countData(R, O.Span);
}

bool AtomicAnalyzer::analyzeAddress(const Operand &O) {
  // Indexed by getMemory(), so the order has to match the Memory enum. completeModifiers() has
  // made sure that a memory type was given.
  static constexpr const char *Examples[] = {
      "local memory (e.g. l[r0.x + 0])", "global memory (.e.g g[r0.x + 0])",
      "generic memory (.e.g gen[r0.x + 0])"};
  const auto *M = O.as<MemoryAccess>();
  if (!M)
    return fail(O.Span, Messages::WrongSource, 0, Examples[getMemory()]);
  if (!M->Base || M->OffsetRegister || M->Shift)
    return fail(O.Span, Messages::AtomicWithIndex);
  RegisterOperand Base;
  if (!getRegister(M->Base->Value, M->Base->Span, Base))
    return false;
  F::Src0Addr.set(Word, getRegisterNumber(Base));
  // Thirteen signed bits: -4096 to 4095 pass, 4096 fails.
  if (M->Offset && !isInt<13>(M->Offset->Value))
    return fail(M->Offset->Span, Messages::SignedOffsetOutOfRange);
  // Masking keeps the low bits of the two's complement, so -1 turns into the field's largest
  // value.
  if (M->Offset)
    F::Src0Wide.set(Word, M->Offset->Value & F::Src0Wide.max());
  // A wide address occupies one register beyond the base; the flag serves as that additional count
  // of 1.
  return countRegisterUse(Base, Precision::Full, O.Span, A.HasWideAddresses,
                          "additional count");
}

bool AtomicAnalyzer::analyzeValue(const Operand &O) {
  RegisterOperand R;
  if (!getNamedRegister(O, R, Messages::WrongSource, 1, "a register"))
    return false;
  F::Src1.set(Word, getRegisterNumber(R));
  return countData(R, O.Span);
}

bool llvm::KGPU::Asm::analyze_atomic(AsmAnalyzer &A, const AsmInstruction &S,
                                     ShaderInstruction &I) {
  return AtomicAnalyzer(A, S, I).analyze();
}
