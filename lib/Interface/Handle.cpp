//===- Handle.cpp - The results of requests -------------------------------===//

#include "Interface/Handle.h"
#include "Chip/TargetFeatures.h"
#include "Support/Recovery.h"
#include "Support/RequestHeap.h"
#include "llvm/Support/FormatVariadic.h"

using namespace llvm;

static std::unique_ptr<char[]> copyBytes(StringRef Bytes) {
  std::unique_ptr<char[]> Copy(new char[Bytes.size()]);
  llvm::copy(Bytes, Copy.get());
  return Copy;
}

void _cl_compiler_object::setBuildLog(StringRef Log) {
  build_log_size = Log.size() + 1;
  build_log.reset(new char[build_log_size]);
  *llvm::copy(Log, build_log.get()) = 0;
}

HandlePtr makeHandle(cl_compiler_handle_type Kind,
                     std::unique_ptr<_cl_compiler_object> Object) {
  auto Handle = std::make_unique<_cl_compiler_handle>();
  Handle->kind = Kind;
  Handle->object = std::move(Object);
  return Handle;
}

HandlePtr makeHandle(ProgramPtr Program) {
  auto Handle = std::make_unique<_cl_compiler_handle>();
  if (Program)
    Handle->kind = CL_COMPILER_HANDLE_EXECUTABLE;
  Handle->program = std::move(Program);
  return Handle;
}

HandlePtr makeRefusal(StringRef Reason) {
  auto Object = std::make_unique<_cl_compiler_object>();
  Object->error_code = CL_COMPILER_NO_RESULT;
  Object->setBuildLog(Reason);
  return makeHandle(CL_COMPILER_HANDLE_NONE, std::move(Object));
}

bool chooseChip(uint32_t Target) {
  return Target != CL_COMPILER_CHIPID_UNDEFINED &&
         initializeTargetFeaturesOnce(Target);
}

std::string describeMissingChip(uint32_t Target) {
  return formatv("No GPU has the number {0:x8}; that of k720v1, for example, "
                 "is 0x07020000",
                 Target);
}

HandlePtr refuseChip(uint32_t Target) {
  return makeRefusal(describeMissingChip(Target) + "\n");
}

uint32_t convertCompileStatusToErrcode(uint32_t Status) {
  static constexpr uint8_t Codes[] = {0, 3, 5, 5,  8,  1,  5, 5,
                                      5, 2, 9, 10, 11, 12, 1, 1};
  return Status < std::size(Codes) ? Codes[Status] : 5;
}

std::unique_ptr<_cl_compiler_object> generateErrorObject(uint32_t Status,
                                                         StringRef Log) {
  auto Object = std::make_unique<_cl_compiler_object>();
  Object->error_code = convertCompileStatusToErrcode(Status);
  if (!Log.empty())
    Object->setBuildLog(Log);
  return Object;
}

ProgramPtr generateErrorMetadata(uint32_t Status, StringRef Log) {
  return ProgramPtr(
      createErrorProgram(convertCompileStatusToErrcode(Status), Log));
}

std::unique_ptr<_cl_compiler_object>
generateObjectFromBinary(StringRef Bitcode) {
  auto Object = std::make_unique<_cl_compiler_object>();
  Object->bitcode = copyBytes(Bitcode);
  Object->bitcode_size = Bitcode.size();
  return Object;
}

uint32_t cl_compiler_query_handle_type(const _cl_compiler_handle *Handle) {
  return Handle ? Handle->kind : CL_COMPILER_HANDLE_NONE;
}

uint32_t cl_compiler_get_error_code(const _cl_compiler_handle *Handle) {
  if (Handle && Handle->object)
    return Handle->object->error_code;
  return Handle && Handle->program ? Handle->program->error_code
                                   : CL_COMPILER_NO_RESULT;
}

const char *cl_compiler_get_build_log(const _cl_compiler_handle *Handle) {
  if (Handle && Handle->object)
    return Handle->object->build_log.get();
  return Handle && Handle->program ? Handle->program->build_log : nullptr;
}

const _cl_compiler_program *
cl_compiler_handle_to_executable(const _cl_compiler_handle *Handle) {
  return Handle ? Handle->program.get() : nullptr;
}

_cl_compiler_ddl_data *
cl_compiler_program_get_ddl_data(const _cl_compiler_program *Program) {
  return Program ? Program->ddl_data : nullptr;
}

void cl_compiler_free_handle(_cl_compiler_handle *Handle) {
  delete Handle;
  sys::collectFreedMemory();
}
