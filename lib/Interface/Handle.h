//===- Handle.h - The results of requests -----------------------*- C++ -*-===//
//
// A handle owns a module, a library or a program. One of kind 1, 2 or 3 always
// has its payload. If a request can't make one, it returns kind 0.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_INTERFACE_HANDLE_H
#define KCLC_INTERFACE_HANDLE_H

#include "Program/ProgramRecord.h"
#include "kclc/cl_compiler.h"
#include "llvm/ADT/StringRef.h"
#include <memory>

/// The payload of a compiled module and of a library.
struct _cl_compiler_object {
  std::unique_ptr<char[]> bitcode; ///< null in an error payload
  uint64_t bitcode_size = 0;
  std::unique_ptr<char[]> build_log; ///< null-terminated, or null
  uint32_t build_log_size = 0;       ///< with the final zero
  uint32_t error_code = 0;
  /// Identifies the module if the instance still has it (Driver/KeptModule.h),
  /// or 0.
  uint64_t module_number = 0;

  void setBuildLog(llvm::StringRef Log);
};

struct FreeLinkedProgram {
  void operator()(_cl_compiler_program *Program) const {
    cl_free_linked_program(Program);
  }
};
using ProgramPtr = std::unique_ptr<_cl_compiler_program, FreeLinkedProgram>;

struct _cl_compiler_handle {
  uint32_t kind = CL_COMPILER_HANDLE_NONE;
  std::unique_ptr<_cl_compiler_object> object; ///< kinds 0 to 2
  ProgramPtr program;                          ///< kind 3
};
using HandlePtr = std::unique_ptr<_cl_compiler_handle>;

HandlePtr makeHandle(cl_compiler_handle_type Kind,
                     std::unique_ptr<_cl_compiler_object> Object);
/// Returns kind 0 if \p Program is null.
HandlePtr makeHandle(ProgramPtr Program);

/// Returns kind 0 with \p Reason in the log.
HandlePtr makeRefusal(llvm::StringRef Reason);
/// Selects \p Target for the calling thread. Returns false if there is no such
/// chip.
bool chooseChip(uint32_t Target);
/// Returns the message for an unknown chip.
std::string describeMissingChip(uint32_t Target);
/// Returns kind 0 with that message.
HandlePtr refuseChip(uint32_t Target);

/// Converts a clanglib::CompileStatus to the error code of a handle.
uint32_t convertCompileStatusToErrcode(uint32_t Status);

std::unique_ptr<_cl_compiler_object> generateErrorObject(uint32_t Status,
                                                         llvm::StringRef Log);
ProgramPtr generateErrorMetadata(uint32_t Status, llvm::StringRef Log);

/// Returns a payload without an error, with a copy of \p Bitcode.
std::unique_ptr<_cl_compiler_object>
generateObjectFromBinary(llvm::StringRef Bitcode);

#endif // KCLC_INTERFACE_HANDLE_H
