//===- HandleSerializer.h - Handles through a pipe --------------*- C++ -*-===//
//
// How a forked child hands its result to its parent. Both ends are the same
// program, so words have the machine's byte order. The other end may die at any
// byte: every operation tells whether it went through.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_INTERFACE_HANDLESERIALIZER_H
#define KCLC_INTERFACE_HANDLESERIALIZER_H

#include "Interface/Handle.h"

namespace clang {

/// One end of a pipe, which it closes.
class PipeConnection {
public:
  explicit PipeConnection(int Descriptor) : Descriptor(Descriptor) {}
  ~PipeConnection();
  PipeConnection(const PipeConnection &) = delete;
  PipeConnection &operator=(const PipeConnection &) = delete;

  bool read(void *Bytes, size_t Size);
  bool write(const void *Bytes, size_t Size);

  const int Descriptor;
};

class HandleSerializer {
public:
  explicit HandleSerializer(PipeConnection &Pipe) : Pipe(Pipe) {}

  bool write(const _cl_compiler_handle &Handle);
  /// Null when no whole handle arrives.
  HandlePtr read();

private:
  bool writeObject(const _cl_compiler_object &Object);
  bool writeProgram(const _cl_compiler_program &Program);
  HandlePtr readObject(uint32_t Kind);
  HandlePtr readProgram();
  /// A size and that many bytes.
  bool writeBlock(const void *Bytes, uint32_t Size);
  bool readBlock(std::unique_ptr<char[]> &Bytes, uint32_t &Size);
  bool writeWord(uint32_t Word) { return Pipe.write(&Word, sizeof(Word)); }
  bool readWord(uint32_t &Word) { return Pipe.read(&Word, sizeof(Word)); }

  PipeConnection &Pipe;
};

} // namespace clang

#endif // KCLC_INTERFACE_HANDLESERIALIZER_H
