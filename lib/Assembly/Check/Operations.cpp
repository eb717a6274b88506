//===- Operations.cpp - Operations and modifiers of the assembler ---------===//

#include "Assembly/Check/Operations.h"
#include "Assembly/Check/Analyses.h"
#include "Assembly/Check/OperandKinds.h"

using namespace llvm;
using namespace llvm::KGPU::Asm;

/// Distributes \p Value over one or two fields, for the generated tables.
static constexpr uint64_t put(uint64_t Value, BitField Last) {
  return Value << Last.First;
}
// Low takes the lowest Low.Width bits and High the rest: if Low has three bits, 13 puts 5 in Low
// and 1 in High. Bits that don't fit High aren't cut off here.
static constexpr uint64_t put(uint64_t Value, BitField High, BitField Low) {
  return Value >> Low.Width << High.First | (Value & Low.max()) << Low.First;
}

#define GET_OPERATIONS
#include "AssemblerOperations.inc"
#undef GET_OPERATIONS

#define GET_MODIFIERS
#include "AssemblerModifiers.inc"
#undef GET_MODIFIERS

static const OperationAttribute *findAttribute(const OpcodeAttrs &Op,
                                               Attr Name) {
  const ArrayRef<OperationAttribute> OpAttributes(
      &Attributes[Op.FirstAttribute], Op.NumAttributes);
  const auto *Found = find_if(OpAttributes, [&](const OperationAttribute &A) {
    return A.Name == Name;
  });
  return Found == OpAttributes.end() ? nullptr : Found;
}

// Ignores the generations of the attribute; a caller that depends on them has to ask getSupport()
// too.
Optional<unsigned> OpcodeAttrs::get(Attr Name) const {
  if (const OperationAttribute *Found = findAttribute(*this, Name))
    return unsigned(Found->Value);
  return None;
}

ArchitectureSupport OpcodeAttrs::getSupport(Attr Name) const {
  if (const OperationAttribute *Found = findAttribute(*this, Name))
    return {Found->First, Found->Last};
  // The default range runs from ~0U to 0, so contains() is false for each generation.
  return {};
}

ArrayRef<MnemonicAttrs> llvm::KGPU::Asm::getMnemonics() { return Mnemonics; }

const OpcodeAttrs &llvm::KGPU::Asm::getOperation(unsigned Number) {
  return Operations[Number];
}

const OpcodeAttrs &llvm::KGPU::Asm::getOperation(StringRef Name) {
  // The result is dereferenced without a test for the end, hence the precondition in the header.
  return *find_if(Operations,
                  [&](const OpcodeAttrs &Op) { return Op.Name == Name; });
}

ArrayRef<ModifierWord> llvm::KGPU::Asm::getModifierWords() {
  return ModifierWords;
}

const ModifierAttrs &llvm::KGPU::Asm::getModifierRow(unsigned Row) {
  // Rows count from 1 because 0 marks a modifier that isn't accepted; a Row of 0 would index far
  // outside the table.
  return ModifierRows[Row - 1];
}
