#include "Support/CRC.h"
#include "gtest/gtest.h"

TEST(CRC, KnownSumsAndChaining) {
  const CRCGenerator &G = CRCGenerator::getCRCGenerator();
  EXPECT_EQ(G.crc_32("123456789", 9, 0), 0xCBF43926u);
  EXPECT_EQ(G.crc_32("\0\0\0", 4, 0), 0x2144DF1Cu);
  EXPECT_EQ(G.crc_32_zero_pad(G.crc_32("abc", 3, 0), 4), 0x2B033BE3u);
  EXPECT_EQ(G.crc_32(nullptr, 5, 77), 77u);
  EXPECT_EQ(G.crc_32_zero_pad(77, 0), 77u);
}
