//===- DeclarationAnalyzer.cpp - Base class of declaration checks ---------===//

#include "Assembly/Declare/DeclarationAnalyzer.h"

using namespace llvm;
using namespace llvm::KGPU::Asm;

bool DeclarationAnalyzer::expectPlain() {
  if (!S.Prefixes.empty())
    return fail(S.Prefixes.front().Span, Messages::RawWithFlags);
  return S.Modifiers.empty() ||
         fail(S.Modifiers.front().Span, Messages::AnyModifier);
}

bool DeclarationAnalyzer::expectOperands(unsigned Min, unsigned Max,
                                         const Message &M) {
  const unsigned Count = S.Operands.size();
  return expectPlain() &&
         ((Min <= Count && Count <= Max) || fail(S.span(), M, Count));
}

bool DeclarationAnalyzer::expectNoFlagsAt(unsigned Number) {
  return expectNoFlags(S.Operands[Number], Messages::OperandWithFlags, Number);
}

bool DeclarationAnalyzer::expectOneOperand() {
  return expectOperands(1, 1, Messages::NotOneNumber) &&
         expectNoFlags(S.Operands[0], Messages::DeclarationWithFlags);
}

bool DeclarationAnalyzer::isNumber(const Operand &O) {
  const auto *L = O.as<Literal>();
  return L && L->isInteger() && !L->Half && isUInt<32>(L->Value);
}

Optional<uint64_t> DeclarationAnalyzer::getDecimal(const Operand &O) {
  const auto *L = O.as<Literal>();
  if (!L || L->Type != Literal::Decimal || L->Half)
    return None;
  return L->Value;
}

bool DeclarationAnalyzer::isDecimalNumber(const Operand &O) {
  const Optional<uint64_t> Number = getDecimal(O);
  return Number && isUInt<32>(*Number);
}

const KeywordAttrs *DeclarationAnalyzer::getKeyword(const Operand &O,
                                                    KeywordKind Kind) {
  const auto *Name = O.as<Identifier>();
  return Name && Name->Keyword && Name->Keyword->Kind == Kind ? Name->Keyword
                                                              : nullptr;
}

uint32_t DeclarationAnalyzer::getDataTypeCode(const KeywordAttrs &Type) {
  // float16 float32 uint8 int8 uint16 int16 uint32 int32 image
  static constexpr uint8_t Codes[] = {0, 1, 6, 7, 2, 4, 3, 5, 9};
  return Codes[Type.Value];
}
