//===- Memory.h - Global memory, with gaps between the buffers ------------===//
//
// Every buffer ends where unmapped memory begins, so a stray access is an
// error and never a wrong result. In the 64-bit form each buffer also lies
// across a multiple of 4 GiB: an address whose high half was not computed with
// the carry misses it.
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

  /// Returns the new buffer's address. \p Name is for messages.
  uint64_t allocate(std::string Name, std::vector<uint8_t> Bytes);
  /// The bytes of the buffer that begins at \p Address.
  const std::vector<uint8_t> &contents(uint64_t Address) const;

  /// Null when the \p Size bytes do not lie in one buffer.
  uint8_t *access(uint64_t Address, unsigned Size);
  /// Where a refused address lies, in words.
  std::string explain(uint64_t Address) const;

private:
  struct Buffer {
    uint64_t Address;
    std::string Name;
    std::vector<uint8_t> Bytes;
  };
  bool Addresses64;
  std::vector<Buffer> Buffers; // in ascending order
  size_t Last = 0;             // most accesses follow one of the same buffer
};

} // namespace model

#endif // KCLC_MODEL_MEMORY_H
