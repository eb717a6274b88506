//===- HandleSerializer.cpp - Handles through a pipe ----------------------===//

#include "Interface/HandleSerializer.h"
#include "Program/ProgramBuilder.h"
#include "llvm/Support/Errno.h"
#include <unistd.h>

using namespace clang;
using namespace llvm;

PipeConnection::~PipeConnection() { ::close(Descriptor); }

bool PipeConnection::read(void *Bytes, size_t Size) {
  for (char *Next = static_cast<char *>(Bytes); Size;) {
    ssize_t Count = sys::RetryAfterSignal(-1, ::read, Descriptor, Next, Size);
    if (Count <= 0)
      return false;
    Next += Count;
    Size -= Count;
  }
  return true;
}

bool PipeConnection::write(const void *Bytes, size_t Size) {
  for (const char *Next = static_cast<const char *>(Bytes); Size;) {
    ssize_t Count = sys::RetryAfterSignal(-1, ::write, Descriptor, Next, Size);
    if (Count <= 0)
      return false;
    Next += Count;
    Size -= Count;
  }
  return true;
}

bool HandleSerializer::writeBlock(const void *Bytes, uint32_t Size) {
  return writeWord(Size) && Pipe.write(Bytes, Size);
}

bool HandleSerializer::readBlock(std::unique_ptr<char[]> &Bytes,
                                 uint32_t &Size) {
  if (!readWord(Size))
    return false;
  if (Size)
    Bytes.reset(new char[Size]);
  return Pipe.read(Bytes.get(), Size);
}

bool HandleSerializer::writeObject(const _cl_compiler_handle &Handle) {
  if (!writeWord(Handle.kind) || !Handle.object)
    return false;
  const _cl_compiler_object &Object = *Handle.object;
  return writeWord(Object.target) &&
         writeBlock(Object.bitcode.get(), Object.bitcode_size) &&
         writeBlock(Object.build_log.get(), Object.build_log_size) &&
         writeWord(Object.error_code);
}

HandlePtr HandleSerializer::readObject() {
  auto Object = std::make_unique<_cl_compiler_object>();
  uint32_t Kind, Target, BitcodeSize;
  if (!readWord(Kind) || Kind != CL_COMPILER_HANDLE_COMPILED ||
      !readWord(Target) || !readBlock(Object->bitcode, BitcodeSize) ||
      !readBlock(Object->build_log, Object->build_log_size) ||
      !readWord(Object->error_code))
    return std::make_unique<_cl_compiler_handle>();
  Object->target = Target;
  Object->bitcode_size = BitcodeSize;
  return makeHandle(CL_COMPILER_HANDLE_COMPILED, std::move(Object));
}

bool HandleSerializer::writeProgram(const _cl_compiler_handle &Handle) {
  if (!writeWord(Handle.kind) || !Handle.program)
    return false;
  const _cl_compiler_program &Program = *Handle.program;
  const clcifOBJBufType *Object = cl_get_linked_program_object(&Program);
  return writeWord(Program.target) && writeWord(Program.target_attributes) &&
         writeBlock(Program.build_log, Program.build_log_size) &&
         (Object ? writeBlock(Object->data, Object->size) : writeWord(0));
}

HandlePtr HandleSerializer::readProgram() {
  uint32_t Kind, Target, TargetAttributes, LogSize, ObjectSize;
  std::unique_ptr<char[]> LogText, Object;
  if (!readWord(Kind) || Kind != CL_COMPILER_HANDLE_EXECUTABLE ||
      !readWord(Target) || !readWord(TargetAttributes) ||
      !readBlock(LogText, LogSize) || !readBlock(Object, ObjectSize) ||
      !ObjectSize)
    return std::make_unique<_cl_compiler_handle>();
  std::string Log = LogSize ? LogText.get() : "log not found";
  return makeHandle(ProgramPtr(generateExecutableFromBinary(
      Object.release(), ObjectSize, Log, Target, TargetAttributes,
      /*Copy=*/false, /*PrintfMetadata=*/nullptr)));
}
