//===- Memory.h - Global memory with gaps between buffers -----------------===//
//
// Buffers are followed by unmapped memory, so that accesses outside of them are
// errors. With 64-bit pointers, all but small buffers contain a multiple of
// 4 GiB: an addition that ignores the carry to the high half computes an
// invalid address.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_MODEL_MEMORY_H
#define KCLC_MODEL_MEMORY_H

#include <cstdint>
#include <string>
#include <vector>

namespace model {

class GlobalMemory {
public:
  explicit GlobalMemory(bool Addresses64) : Addresses64(Addresses64) {}

  /// Adds a buffer, and returns its address. \p Name is for messages. The
  /// address isn't a multiple of more than \p Alignment, by default that of
  /// long16, the largest type.
  uint64_t allocate(std::string Name, std::vector<uint8_t> Bytes,
                    uint64_t Alignment = 128);
  /// Returns the contents of the buffer that begins at \p Address.
  const std::vector<uint8_t> &contents(uint64_t Address) const;

  /// Returns null if the \p Size bytes aren't in a single buffer.
  uint8_t *access(uint64_t Address, unsigned Size);
  /// Describes an invalid address for messages.
  std::string explain(uint64_t Address) const;

private:
  struct Buffer {
    uint64_t Address;
    std::string Name;
    std::vector<uint8_t> Bytes;
  };
  bool Addresses64;
  std::vector<Buffer> Buffers; ///< In ascending order of addresses.
  size_t Last = 0; ///< The last accessed buffer, which is searched first.
};

} // namespace model

#endif // KCLC_MODEL_MEMORY_H
