//===- Entry.cpp - The version, and the table of functions ----------------===//

#include "Support/Version.h"
#include "kclc/cl_compiler.h"

const char *cl_compiler_query_version_string() { return CompilerVersion; }

int LoadKCLC(KCLCDesc *Table) {
  if (!Table)
    return -1;
  *Table = {cl_compiler_create_llvm_instance, cl_compiler_destroy_llvm_instance,
            cl_compiler_compile_source,       cl_compiler_link_program,
            cl_compiler_disassemble,          cl_compiler_repackage_binary,
            cl_compiler_query_version_string};
  return 0;
}
