//===- TablesTest.cpp - Generated tables of the target --------------------===//
//
// The expected counts don't come from the catalogues in tables/, so that lost,
// duplicate and wrong rows are found.
//
//===----------------------------------------------------------------------===//

#include "TargetFixture.h"

using namespace llvm;
using namespace llvm::KGPU;

namespace {

// Skips the generic opcodes of LLVM, so the counts cover the target's own opcodes only.
unsigned countOpcodes(function_ref<bool(InstrKind)> Test) {
  unsigned N = 0;
  for (unsigned Opcode = LastGenericOpcode + 1; Opcode != NumOpcodes; ++Opcode)
    N += Test(Opcode);
  return N;
}

// Opcode enumerators come from the catalogue, descriptors through TableGen.
TEST_F(TargetFixture, EnumeratorsNameTheirDescriptors) {
  EXPECT_EQ(TII->getNumOpcodes(), NumOpcodes);
  // LastGenericOpcode is itself generic, hence the 1. The number equals the sum of the class sizes
  // in ClassesHaveTheirOpcodes, so a new opcode changes both tests.
  EXPECT_EQ(NumOpcodes - LastGenericOpcode - 1, 2672u);
  for (auto [Opcode, Name] : {std::pair(AADDBAs32i, "AADDBAs32i"),
                              {FADDrr, "FADDrr"},
                              {PREDMOVE, "PREDMOVE"},
                              {ZEROINIT_HIREG, "ZEROINIT_HIREG"}})
    EXPECT_EQ(TII->getName(Opcode), Name);
}

TEST(OpcodeTable, ClassesHaveTheirOpcodes) {
  // The index is the number of the class. The sizes add up to 2672, all opcodes of the target, so
  // an opcode with a class above 9 would leave one of the counts short.
  unsigned Sizes[] = {26, 74, 850, 486, 17, 240, 878, 42, 56, 3};
  for (unsigned Class = 0; Class != std::size(Sizes); ++Class)
    EXPECT_EQ(countOpcodes([=](InstrKind K) { return K.getClass() == Class; }),
              Sizes[Class])
        << "class " << Class;
}

TEST(OpcodeTable, PropertiesMarkTheirOpcodes) {
  // An opcode may have several properties, so these counts don't add up to the size of a class.
  struct {
    InstrProperty Property;
    unsigned Count;
  } Rows[] = {
      {MOV::Multi, 20},         {MOV::Convert, 8},     {MOV::SrcRel, 10},
      {MOV::DstRel, 7},         {ALU2::OneSource, 78}, {ALU2::Compare, 108},
      {ALU2::Mul24, 26},        {ALU3::Select, 88},    {ALU3::Sad, 22},
      {ALU3::Mmad, 44},         {TEX::Predicated, 60}, {TEX::A1, 48},
      {TEX::HasPredicated, 60}, {LDST::Bounds, 395},   {LDST::Uniform, 43},
      {LDST::Vector, 78},       {LDST::X, 36},         {LDST::ThrCache, 36},
  };
  // The copy into P is needed because lambdas can't capture a structured binding by name before
  // C++20.
  for (auto [Property, Count] : Rows)
    EXPECT_EQ(countOpcodes([P = Property](InstrKind K) { return K.has(P); }),
              Count)
        << "class " << Property.Class << " bits " << Property.Bits;
  // The terms relate to the class sizes above: 850 and 17 are whole classes, and 484 is two less
  // than 486. A change of a class size is therefore likely to need one here.
  EXPECT_EQ(countOpcodes([](InstrKind K) { return K.isRepeatable(); }),
            63u + 850 + 484 + 17);
  EXPECT_EQ(countOpcodes([](InstrKind K) { return K.isNeverSunk(); }),
            2u + 486 - 10 * 11 - 2);
}

TEST(OpcodeTable, LayoutsHaveTheirSizes) {
  // Each size is the number of machine operands that one ISA operand takes. A 0 keeps the place of
  // an absent source, as in FLDGA16, so that the sources behind it keep their numbers.
  struct {
    unsigned Opcode, NumDsts;
    std::vector<unsigned> Sizes; ///< destinations first
  } Rows[] = {
      {TargetOpcode::COPY, 1, {1, 1}},
      {TargetOpcode::PHI, 0, {}},
      {FADDaa, 1, {1, 3, 3}},
      {AADDBAs32i, 1, {1, 2, 3, 1, 1}},
      {FLDGA16, 1, {4, 2, 0, 1}},
      {FMAD32rrl, 1, {1, 1, 1, 2}},
      {LDCK256ii, 1, {1024, 1, 1, 1}},
      {BRAC, 0, {1, 1, 1, 1, 1, 1, 1}},
      {PREDMULTIMOVE, 4, {1, 1, 1, 1, 1, 1, 1, 1}},
      {FSTOREXg64, 2, {1, 3, 4, 1}},
      {FSAMiA1, 1, {4, 5, 4, 2}},
      {RAY_INTERSECTION, 1, {5, 3, 8, 1}},
  };
  for (const auto &Row : Rows) {
    std::vector<unsigned> Sizes;
    for (ISAOperandSlot Slot : KGPUInstrInfo::getISAOpdSizeList(Row.Opcode))
      Sizes.push_back(Slot.size());
    EXPECT_EQ(Sizes, Row.Sizes) << Row.Opcode;
    // The list doesn't show where the destinations end; this count does. BRAC has none, so all
    // seven of its entries are sources.
    EXPECT_EQ(KGPUInstrInfo::getNumISADstOpds(Row.Opcode), Row.NumDsts);
  }
}

// The encoder, the printer and debug information rely on these.
TEST(RegisterTable, NumbersAndNamesAreFixed) {
  // These are enumerator values and not hardware numbers: R5_1 is 279 here, which is R0_0 at 258
  // plus its hardware number 21. The 2048 numbered full constants start at 482, right behind
  // UR7_3, and the half ones follow them.
  for (auto [Reg, Number, Name] : {std::tuple(unsigned(C0_0), 1, "C0.X"),
                                   {HR47_3, 200, "HR47.W"},
                                   {HW_A0, 233, "A0"},
                                   {HW_WIID, 253, "WIID"},
                                   {P0_1, 255, "P0.Y"},
                                   {R5_1, 279, "R5.Y"},
                                   {UR7_3, 481, "UR7.W"},
                                   {XC0_0 + 9, 482 + 9, "C2.y"},
                                   {XH0_0, 482 + 2048, "HC0.x"}}) {
    EXPECT_EQ(Reg, unsigned(Number));
    EXPECT_EQ(getRegisterName(Reg), Name);
  }
}

TEST(RegisterTable, ClassesHaveTheirMembers) {
  // The constant classes consist of the four named registers of C0 or HC0 and the numbered
  // constants.
  for (auto [RC, Size] : {std::pair(&ByteRCRegClass, 192),
                          {&HalfRCRegClass, 192},
                          {&FullRCRegClass, 192},
                          {&HPGPRRCRegClass, 128},
                          {&FPGPRRCRegClass, 128},
                          {&FullFRCRegClass, 119},
                          {&HalfFRCRegClass, 96},
                          {&HVGPRRCRegClass, 64},
                          {&FVGPRRCRegClass, 64},
                          {&HUGPRCRegClass, 32},
                          {&UGPRCRegClass, 32},
                          {&HWRCRegClass, 20},
                          {&PredRCRegClass, 4},
                          {&FullCCRegClass, 4 + 2048},
                          {&HalfCCRegClass, 4 + 4096}})
    EXPECT_EQ(RC->getNumRegs(), unsigned(Size));
  EXPECT_TRUE(FullRCRegClass.hasSubClass(&FVGPRRCRegClass));
  // Both classes have 192 registers; a subclass needn't be smaller. Uniform registers, in
  // contrast, are no part of the full class.
  EXPECT_TRUE(ByteRCRegClass.hasSubClass(&HalfRCRegClass));
  EXPECT_FALSE(FullRCRegClass.hasSubClass(&UGPRCRegClass));
}

} // namespace
