//===- CRC.cpp - The checksum of program objects --------------------------===//

#include "Support/CRC.h"
#include "llvm/ADT/ArrayRef.h"
#include "llvm/Support/CRC.h"

const CRCGenerator &CRCGenerator::getCRCGenerator() {
  static constexpr CRCGenerator Generator;
  return Generator;
}

uint32_t CRCGenerator::crc_32(const void *Data, uint64_t Length,
                              uint32_t Previous) const {
  if (!Data || !Length)
    return Previous;
  return llvm::crc32(Previous, {static_cast<const uint8_t *>(Data), Length});
}

uint32_t CRCGenerator::crc_32_zero_pad(uint32_t Previous,
                                       uint64_t Count) const {
  static constexpr uint8_t Zeros[128] = {};
  for (; Count > sizeof(Zeros); Count -= sizeof(Zeros))
    Previous = crc_32(Zeros, sizeof(Zeros), Previous);
  return crc_32(Zeros, Count, Previous);
}
