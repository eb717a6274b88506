//===- CRC.h - The checksum of program objects ------------------*- C++ -*-===//
//
// The reflected CRC-32 of IEEE 802.3. The result for one block is the argument
// \p Previous for the next.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_SUPPORT_CRC_H
#define KCLC_SUPPORT_CRC_H

#include <cstdint>

class CRCGenerator {
public:
  static const CRCGenerator &getCRCGenerator();

  uint32_t crc_32(const void *Data, uint64_t Length, uint32_t Previous) const;
  /// As crc_32() for \p Count zero bytes.
  uint32_t crc_32_zero_pad(uint32_t Previous, uint64_t Count) const;
};

#endif // KCLC_SUPPORT_CRC_H
