//===- Handle.h - What a request returns to the caller ----------*- C++ -*-===//
//
// A handle says what kind of result it carries. One of kind 1, 2 or 3 always
// has its payload: a request that cannot make one returns kind 0 instead, with
// a line in the log that says why.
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
  uint64_t target = 0;
  uint32_t target_attributes = 0;
  std::unique_ptr<char[]> bitcode; ///< null in an error payload
  uint64_t bitcode_size = 0;
  std::unique_ptr<char[]> build_log; ///< terminated; null when there is none
  uint32_t build_log_size = 0;       ///< with the terminator
  uint32_t error_code = 0;
  /// Of the module that the instance may have kept; 0 for none.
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
/// Kind 0 when \p Program is null.
HandlePtr makeHandle(ProgramPtr Program);

/// Kind 0, for a request without a result.
HandlePtr makeRefusal(llvm::StringRef Reason);
/// Makes \p Target the calling thread's chip. False if it does not exist.
bool chooseChip(uint32_t Target);
/// What to say then.
std::string describeMissingChip(uint32_t Target);
/// Kind 0, for such a chip.
HandlePtr refuseChip(uint32_t Target);

/// The caller's error code for the status of a request step.
uint32_t convertCompileStatusToErrcode(uint32_t Status);

std::unique_ptr<_cl_compiler_object> generateErrorObject(uint32_t Status,
                                                         llvm::StringRef Log);
ProgramPtr generateErrorMetadata(uint32_t Status, llvm::StringRef Log);

/// A usable payload with a copy of \p Bitcode.
std::unique_ptr<_cl_compiler_object>
generateObjectFromBinary(llvm::StringRef Bitcode, cl_compiler_target Target,
                         uint32_t TargetAttributes);

#endif // KCLC_INTERFACE_HANDLE_H
