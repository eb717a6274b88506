//===- Words.h - Encode instruction words for tests -----------------------===//

#ifndef KCLC_UNIT_MODEL_WORDS_H
#define KCLC_UNIT_MODEL_WORDS_H

#include "Decode/Word.h"

namespace model {

constexpr uint64_t SY = word::LongSync::put(1), SS = word::ShortSync::put(1),
                   JP = word::JoinPoint::put(1), SAT = word::Saturate::put(1);
/// Repeats an instruction. Both sources advance.
constexpr uint64_t rpt(unsigned N) {
  return word::Repeat::put(N) | word::Source0Repeat::put(1) |
         alu2::Source1Repeat::put(1);
}

/// Component of a general register, by number and letter: r(1, 'y').
constexpr unsigned r(unsigned Number, char Letter) {
  return 4 * Number + (Letter == 'w' ? 3 : Letter - 'x');
}
constexpr unsigned ur(unsigned Component) { return 192 + Component; }
constexpr unsigned p(unsigned Component) { return 248 + Component; }
constexpr unsigned A0 = 244;

// Sources of ALU2 words.
constexpr uint64_t c(unsigned Component) {
  return source::Kind::put(1) | Component;
}
constexpr uint64_t imm(int Value) {
  return source::Kind::put(2) | value::Integer::put(Value);
}
constexpr uint64_t named(unsigned Index) {
  return source::Kind::put(2) | value::Relative::put(1) | Index;
}
constexpr uint64_t Neg = source::Modifier::put(1),
                   Abs = source::Modifier::put(2);

constexpr uint64_t classBits(unsigned N) { return word::Class::put(N); }

constexpr uint64_t two(unsigned Opcode, unsigned To, uint64_t Source0,
                       uint64_t Source1 = 0) {
  return classBits(2) | alu2::Opcode::put(Opcode) | alu2::SourcesFull::put(1) |
         word::Destination::put(To) | Source0 | Source1 << 16;
}
constexpr uint64_t HALF = alu2::SourcesFull::put(1); // ^ HALF: half sources
constexpr uint64_t CVT = alu2::Convert::put(1);
enum Condition { LT, LE, GT, GE, EQ, NE };
constexpr uint64_t cond(Condition C) { return alu2::Condition::put(C); }

constexpr uint64_t three(unsigned Opcode, unsigned To, unsigned S0, unsigned S1,
                         unsigned S2) {
  return classBits(3) | alu3::Opcode::put(Opcode & 15) |
         alu3::OpcodeHigh::put(Opcode >> 4) | word::Destination::put(To) |
         alu3::Source0::put(S0) | alu3::Source1::put(S1) |
         alu3::Source2::put(S2);
}

constexpr uint64_t movImm(unsigned To, uint32_t Value) {
  return classBits(1) | move::SourceKind::put(2) | move::SourceType::put(3) |
         move::DestinationType::put(3) | word::Destination::put(To) | Value;
}
constexpr uint64_t cov(unsigned From, unsigned Type, unsigned To,
                       unsigned Register) {
  return classBits(1) | move::SourceType::put(From) |
         move::DestinationType::put(Type) | word::Destination::put(To) |
         Register;
}

constexpr uint64_t flowWord(unsigned Opcode, int Target = 0) {
  return flow::Opcode::put(Opcode & 15) | flow::OpcodeHigh::put(Opcode >> 4) |
         flow::Target::put(Target);
}
constexpr uint64_t nop(unsigned Extra) { return flow::Nops::put(Extra); }
constexpr uint64_t br(unsigned Predicate, int Target, bool Negate = false) {
  return flowWord(1, Target) | flow::Predicate0::put(Predicate) |
         flow::Negate0::put(Negate);
}
constexpr uint64_t jump(int Target) { return flowWord(2, Target); }
constexpr uint64_t call(int Target) { return flowWord(3, Target); }
constexpr uint64_t Ret = flowWord(4), End = flowWord(6);

enum MemoryOpcode { LDG, LDL, LDP, STG, STL, STP };
enum { U32 = 3 };
constexpr uint64_t ld(MemoryOpcode Opcode, unsigned To, unsigned Base,
                      int Offset = 0, unsigned Count = 1, unsigned Type = U32) {
  return classBits(6) | memory::Opcode::put(Opcode) | memory::Type::put(Type) |
         word::Destination::put(To) | memory::HasCount::put(1) |
         memory::Count::put(Count) | memory::LoadBase::put(Base) |
         memory::LoadOffset::put(Offset) | memory::SourceRelative::put(1);
}
constexpr uint64_t st(MemoryOpcode Opcode, unsigned Base, unsigned Data,
                      int Offset = 0, unsigned Count = 1, unsigned Type = U32) {
  return classBits(6) | memory::Opcode::put(Opcode) | memory::Type::put(Type) |
         memory::StoreBase::put(Base) | memory::StoreRelative::put(1) |
         memory::HasCount::put(1) | memory::Count::put(Count) |
         memory::StoreOffsetLow::put(Offset) |
         memory::StoreOffsetHigh::put(Offset >> 8) |
         memory::StoreData::put(Data);
}
constexpr uint64_t atomicWord(unsigned Opcode, unsigned To, unsigned Base,
                              unsigned Data, bool Global) {
  return classBits(6) | memory::Opcode::put(Opcode) | memory::Type::put(U32) |
         word::Destination::put(To) | memory::LoadBase::put(Base) |
         memory::AtomicData::put(Data) | memory::AtomicSpace::put(Global);
}
constexpr uint64_t Bar = classBits(7);

} // namespace model

#endif // KCLC_UNIT_MODEL_WORDS_H
