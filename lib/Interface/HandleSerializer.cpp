//===- HandleSerializer.cpp - Send handles through a pipe -----------------===//

#include "Interface/HandleSerializer.h"
#include "Program/ProgramBuilder.h"
#include "llvm/Support/Errno.h"
#include <unistd.h>

using namespace clang;
using namespace llvm;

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

bool HandleSerializer::write(const _cl_compiler_handle &Handle) {
  if (!writeWord(Handle.kind))
    return false;
  return Handle.program ? writeProgram(*Handle.program)
                        : Handle.object && writeObject(*Handle.object);
}

HandlePtr HandleSerializer::read() {
  uint32_t Kind;
  if (!readWord(Kind))
    return nullptr;
  return Kind == CL_COMPILER_HANDLE_EXECUTABLE ? readProgram()
                                               : readObject(Kind);
}

bool HandleSerializer::writeObject(const _cl_compiler_object &Object) {
  return writeBlock(Object.bitcode.get(), Object.bitcode_size) &&
         writeBlock(Object.build_log.get(), Object.build_log_size) &&
         writeWord(Object.error_code);
}

HandlePtr HandleSerializer::readObject(uint32_t Kind) {
  auto Object = std::make_unique<_cl_compiler_object>();
  uint32_t BitcodeSize;
  if (!readBlock(Object->bitcode, BitcodeSize) ||
      !readBlock(Object->build_log, Object->build_log_size) ||
      !readWord(Object->error_code))
    return nullptr;
  Object->bitcode_size = BitcodeSize;
  return makeHandle(cl_compiler_handle_type(Kind), std::move(Object));
}

/// Of a program without errors, only the object is sent: the rest of the record
/// is in there.
bool HandleSerializer::writeProgram(const _cl_compiler_program &Program) {
  const clcifOBJBufType *Object = cl_get_linked_program_object(&Program);
  return writeWord(Program.target) && writeWord(Program.target_attributes) &&
         writeBlock(Program.build_log, Program.build_log_size) &&
         writeWord(Program.error_code) &&
         (Object ? writeBlock(Object->data, Object->size) : writeWord(0));
}

HandlePtr HandleSerializer::readProgram() {
  uint32_t Target, TargetAttributes, LogSize, ErrorCode, ObjectSize;
  std::unique_ptr<char[]> LogText, Object;
  if (!readWord(Target) || !readWord(TargetAttributes) ||
      !readBlock(LogText, LogSize) || !readWord(ErrorCode) ||
      !readBlock(Object, ObjectSize))
    return nullptr;
  std::string Log = LogSize ? LogText.get() : "log not found";
  if (!ObjectSize)
    return makeHandle(ProgramPtr(createErrorProgram(ErrorCode, Log)));
  return makeHandle(ProgramPtr(generateExecutableFromBinary(
      Object.release(), ObjectSize, Log, Target, TargetAttributes,
      /*Copy=*/false, /*PrintfMetadata=*/nullptr)));
}
