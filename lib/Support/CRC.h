//===- CRC.h - The checksum of program objects ----------------------------===//
//
// The reflected CRC-32 of IEEE 802.3. Checksums chain: pass the result of one
// piece as \p Previous of the next to get that of their concatenation.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_SUPPORT_CRC_H
#define KCLC_SUPPORT_CRC_H

#include <cstdint>

class CRCGenerator {
public:
  static const CRCGenerator &getCRCGenerator();

  uint32_t crc_32(const void *Data, uint64_t Length, uint32_t Previous) const;
  /// crc_32 over \p Count zero bytes that need not exist.
  uint32_t crc_32_zero_pad(uint32_t Previous, uint64_t Count) const;
};

#endif // KCLC_SUPPORT_CRC_H
