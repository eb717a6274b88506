//===- CRC.cpp - The checksum of program objects --------------------------===//

#include "Support/CRC.h"

constexpr CRCGenerator::CRCGenerator() {
  for (uint32_t I = 0; I < 256; ++I) {
    uint32_t Value = I;
    for (int Bit = 0; Bit < 8; ++Bit)
      Value = Value >> 1 ^ (Value & 1 ? 0xEDB88320u : 0);
    Table[I] = Value;
  }
}

const CRCGenerator &CRCGenerator::getCRCGenerator() {
  static constexpr CRCGenerator Generator;
  return Generator;
}

uint32_t CRCGenerator::crc_32(const void *Data, uint64_t Length,
                              uint32_t Previous) const {
  if (!Data || !Length)
    return Previous;
  uint32_t Sum = ~Previous;
  const auto *Bytes = static_cast<const uint8_t *>(Data);
  for (uint64_t I = 0; I < Length; ++I)
    Sum = Table[(Sum ^ Bytes[I]) & 0xFF] ^ Sum >> 8;
  return ~Sum;
}

uint32_t CRCGenerator::crc_32_zero_pad(uint32_t Previous,
                                       uint64_t Count) const {
  uint32_t Sum = ~Previous;
  for (uint64_t I = 0; I < Count; ++I)
    Sum = Table[Sum & 0xFF] ^ Sum >> 8;
  return ~Sum;
}
