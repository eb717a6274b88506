/*===- cl_compiler.h - The functions that libkclc exports --------*- C -*-===*\
 *
 * A compiler instance compiles OpenCL C sources into handles, links handles
 * into an executable handle, and turns handles into bytes and back:
 *
 *   create an instance; compile each source; link the handles; read the
 *   program with cl_compiler_handle_to_executable; free every result through
 *   its own function; destroy the instance.
 *
 * One instance serves one thread at a time; different instances may work at
 * once, for different chips too. Handles do not depend on the instance that
 * made them. No function ends the process: after an internal error it returns
 * its empty result (null, 0 or nothing written). A refused compile or link has
 * a handle all the same, whose log says why.
 *
 * Where a process may have less than 4 GB of address space (RLIMIT_AS), it
 * compiles and links in a child, if there may be one: a program that needs more
 * than there is leaves all of it to the next.
 *
 * For a report with source lines, compile with the options
 * "-g -kstr-cl-src-path FILE" and link with "-kstr-g".
 *
\*===----------------------------------------------------------------------===*/

#ifndef KCLC_CL_COMPILER_H
#define KCLC_CL_COMPILER_H

#include "kclc/program.h"
#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

/* A GPU model as 0xCCMMmmPP: core, major, minor and patch number. The patch
 * number counts from 0 where the model's name counts from 1: k720v1 is
 * 0x07020000, k720v2 is 0x07020001. A letter is its character: d220v1 is
 * 0x44021400. scripts/show --chips lists all. */
typedef enum cl_compiler_target {
  CL_COMPILER_CHIPID_UNDEFINED = 0,
  CL_COMPILER_CHIPID_UNKNOWN = -1,
  /* No GPU: makes every number one that the type can have in C++. */
  CL_COMPILER_CHIPID_LARGEST = 0x7FFFFFFF
} cl_compiler_target;

/* The target attributes of a request: pointer widths of the device and of the
 * application. */
typedef enum cl_compiler_target_attribute {
  CL_COMPILER_TARGET_32 = 0,
  CL_COMPILER_TARGET_64 = 1,
  CL_COMPILER_TARGET_32_APP_64 = 2,
  CL_COMPILER_TARGET_64_APP_32 = 3
} cl_compiler_target_attribute;

typedef enum cl_compiler_source_lang {
  /* The source ends at its terminator. A good build's log is "Pass", or says
   * which option has only a part of its effect. */
  CL_COMPILER_SOURCE_TEXT = 0,
  /* The source has the given length, which counts one terminator. A good
   * build's log holds its warnings. */
  CL_COMPILER_SOURCE_SIZED_TEXT = 1
} cl_compiler_source_lang;

typedef enum cl_compiler_handle_type {
  CL_COMPILER_HANDLE_NONE = 0,
  CL_COMPILER_HANDLE_COMPILED = 1,
  CL_COMPILER_HANDLE_LIBRARY = 2,
  CL_COMPILER_HANDLE_EXECUTABLE = 3
} cl_compiler_handle_type;

/* cl_compiler_get_error_code */
typedef enum cl_compiler_error_code {
  CL_COMPILER_SUCCESS = 0,
  CL_COMPILER_BUILD_ERROR = 1,  /* the log says what is wrong in the source */
  CL_COMPILER_OPTION_ERROR = 2, /* the log says which option is wrong */
  CL_COMPILER_NO_RESULT = 3,
  CL_COMPILER_LINK_ERROR = 5, /* linking or code generation failed */
  CL_COMPILER_INTERPRET_ERROR = 8
} cl_compiler_error_code;

typedef struct _cl_compiler_llvm_instance _cl_compiler_llvm_instance;
typedef struct _cl_compiler_handle _cl_compiler_handle;
typedef struct _cl_compiler_program _cl_compiler_program;
typedef struct _cl_compiler_ddl_data _cl_compiler_ddl_data;

/* The caller must not free it. */
const char *cl_compiler_query_version_string(void);

/* Null when the instance cannot be made. */
_cl_compiler_llvm_instance *cl_compiler_create_llvm_instance(void);
void cl_compiler_destroy_llvm_instance(_cl_compiler_llvm_instance *instance);

/* Each header is found by its include name, and by other headers as if these
 * names were paths. The error code and the log of the handle tell how the build
 * ended; null only if there is no memory for one. */
_cl_compiler_handle *cl_compiler_compile_source(
    _cl_compiler_llvm_instance *instance, cl_compiler_target target,
    uint32_t target_attributes, const char *options, uint32_t num_headers,
    const char **headers, const char **header_include_names, const char *source,
    unsigned long source_length, cl_compiler_source_lang source_lang,
    void *reserved);

/* Makes an executable, or a library with the option -create-library. Give it
 * the options of the sources, too: those of the code generator only count here,
 * and the level of optimisation in both steps. What follows -llvm sets named
 * options of passes: for this link and all later requests of the process, until
 * another link sets some. */
_cl_compiler_handle *
cl_compiler_link_program(_cl_compiler_llvm_instance *instance,
                         cl_compiler_target target, uint32_t target_attributes,
                         const char *options, uint32_t num_inputs,
                         _cl_compiler_handle *const *inputs);

/* All of these accept a null handle. Texts and programs belong to the handle;
 * a null log is an empty one. */
uint32_t cl_compiler_query_handle_type(const _cl_compiler_handle *handle);
uint32_t cl_compiler_get_error_code(const _cl_compiler_handle *handle);
const char *cl_compiler_get_build_log(const _cl_compiler_handle *handle);
const _cl_compiler_program *
cl_compiler_handle_to_executable(const _cl_compiler_handle *handle);
void cl_compiler_free_handle(_cl_compiler_handle *handle);

_cl_compiler_ddl_data *
cl_compiler_program_get_ddl_data(const _cl_compiler_program *program);

/* A handle as bytes, to be stored and loaded back, also by a later process.
 * *length is 0 when there is nothing to store; *buffer is then not written. */
void cl_compiler_handle_create_binary(const _cl_compiler_handle *handle,
                                      char **buffer, unsigned long *length);
void cl_compiler_program_free_binary(void *buffer);

/* Also takes plain IR bitcode and plain device objects. Copies the buffer. */
_cl_compiler_handle *cl_compiler_handle_from_binary(const char *buffer,
                                                    unsigned long size,
                                                    cl_compiler_target target,
                                                    uint32_t target_attributes);

/* A report of the program's kernels and machine code. */
char *cl_compiler_disassemble(const _cl_compiler_program *program);
void cl_compiler_free_assembly(char *text);

/* Moves the debug information out of a device object: the section's bytes go
 * to a new *buffer and become zeros in the object. *length is 0 when there are
 * none. -1 without an object or a place for the results. */
int cl_compiler_repackage_binary(void *object, unsigned long size,
                                 char **buffer, unsigned long *length);

/* Writes the text that kernels printed to buffer, with a terminating zero.
 * printed is the printf buffer of the device: a runtime sets its first word to
 * its size in bytes and the next two to 0 before kernels run. metadata is the
 * program's printf_buffer_metadata. 0 for success, 1 to 5 for contents that
 * cannot be decoded or, with 3, a text that doesn't fit or finds no memory. */
int cl_compiler_interpret_printf_buffer(void *printed, void *metadata,
                                        char *buffer, unsigned long length);

/* The functions that do the work, for callers that keep them in a table. */
typedef struct KCLCDesc {
  _cl_compiler_llvm_instance *(*create_llvm_instance)(void);
  void (*destroy_llvm_instance)(_cl_compiler_llvm_instance *);
  _cl_compiler_handle *(*compile_source)(_cl_compiler_llvm_instance *,
                                         cl_compiler_target, uint32_t,
                                         const char *, uint32_t, const char **,
                                         const char **, const char *,
                                         unsigned long, cl_compiler_source_lang,
                                         void *);
  _cl_compiler_handle *(*link_program)(_cl_compiler_llvm_instance *,
                                       cl_compiler_target, uint32_t,
                                       const char *, uint32_t,
                                       _cl_compiler_handle *const *);
  char *(*disassemble)(const _cl_compiler_program *);
  int (*repackage_binary)(void *, unsigned long, char **, unsigned long *);
  const char *(*query_version_string)(void);
} KCLCDesc;

/* Fills the table and returns 0; -1 without a table. */
int LoadKCLC(KCLCDesc *table);

#ifdef __cplusplus
} /* extern "C" */

/* True when a stored executable suits this target. The only function with a C++
 * name. */
bool cl_compiler_validate_precompiled_binary_obj_format_version(
    const char *buffer, unsigned long size, cl_compiler_target target,
    unsigned target_attributes);
#endif

#endif /* KCLC_CL_COMPILER_H */
