//===- HandleSerializer.h - Send handles through a pipe ---------*- C++ -*-===//
//
// A forked child sends its result to its parent. Both are the same program, so
// that integers have the machine's byte order. Every operation returns whether
// it succeeded, since the other process may end at any byte.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_INTERFACE_HANDLESERIALIZER_H
#define KCLC_INTERFACE_HANDLESERIALIZER_H

#include "Interface/Handle.h"
#include "Support/ForkedChild.h"

namespace clang {

/// One end of a pipe: the child writes, its parent reads.
class PipeConnection {
public:
  explicit PipeConnection(int Descriptor) : Descriptor(Descriptor) {}
  explicit PipeConnection(const llvm::sys::ForkedChild &Child)
      : Child(&Child) {}

  bool read(void *Bytes, size_t Size) { return Child->read(Bytes, Size); }
  bool write(const void *Bytes, size_t Size);

private:
  const int Descriptor = -1;
  const llvm::sys::ForkedChild *const Child = nullptr;
};

class HandleSerializer {
public:
  explicit HandleSerializer(PipeConnection &Pipe) : Pipe(Pipe) {}

  bool write(const _cl_compiler_handle &Handle);
  /// Returns null if the handle is incomplete.
  HandlePtr read();

private:
  bool writeObject(const _cl_compiler_object &Object);
  bool writeProgram(const _cl_compiler_program &Program);
  HandlePtr readObject(uint32_t Kind);
  HandlePtr readProgram();
  /// A block is its size, followed by its bytes.
  bool writeBlock(const void *Bytes, uint32_t Size);
  bool readBlock(std::unique_ptr<char[]> &Bytes, uint32_t &Size);
  bool writeWord(uint32_t Word) { return Pipe.write(&Word, sizeof(Word)); }
  bool readWord(uint32_t &Word) { return Pipe.read(&Word, sizeof(Word)); }

  PipeConnection &Pipe;
};

} // namespace clang

#endif // KCLC_INTERFACE_HANDLESERIALIZER_H
