//===- Report.cpp - Print a report of a program ---------------------------===//

#include "Reports/Report.h"
#include "Chip/TargetTriple.h"
#include "Formats/ObjectSections.h"
#include "Program/ObjectChecks.h"
#include "Reports/InstrProfiler.h"
#include "Reports/Listing.h"
#include "Reports/MetadataSections.h"
#include "Support/Recovery.h"
#include "llvm/ADT/StringExtras.h"
#include "llvm/Support/raw_ostream.h"

using namespace llvm;

/// Indexed by the error code. Null if a code has no text.
static constexpr const char *Errors[] = {
    nullptr,
    "compilation errors in front end",
    "user options string invalid",
    "no compiler available for 1 or more targets specified",
    "out of memory",
    "internal compiler error",
    nullptr,
    nullptr,
    "internal compiler verification error",
    "internal compiler verification timed out",
    "internal compiler verification failed ISS testing",
    "internal compiler verification failed latency checker testing",
    "internal detection of heap memory leak",
};

static void writeStatus(raw_ostream &OS, const _cl_compiler_program &Program) {
  const uint32_t Code = Program.error_code;
  if (!Code) {
    OS << "   \"Compilation\" : \"succeeded\"";
  } else {
    OS << "   \"Compilation\" : \"failed\"\n \"errorMessage\": \"\"";
    if (Code < array_lengthof(Errors) && Errors[Code])
      OS << Errors[Code];
    else
      OS << "Unknown error code " << int32_t(Code);
    OS << "\"\"";
  }
  OS << ",\n   \"Build log\" :\"";
  if (int32_t(Program.build_log_size) < 2)
    OS << "   \"empty\"";
  else
    OS << Program.build_log << '"';
}

std::string writeMetadataFileToString(const _cl_compiler_program *Program) {
  // Called before any allocation, since an error ends the request.
  if (Program && !Program->error_code && Program->ddl_data)
    VerifyMetadata(*Program);
  std::string Text;
  raw_string_ostream OS(Text);
  OS << "{\n";
  if (!Program) {
    OS << "  \" metadata \": \"No metadata generated, unknown fatal error\"";
    return Text;
  }
  writeStatus(OS, *Program);
  if (Program->error_code)
    return Text;
  OS << ",\n   \"metadata\": {\n"
        "\"Section\" : \"Device independent section\",\n";
  DumpDICLMetadata(OS, *Program);
  std::string Name = GetTargetStringImpl(E_KGPU_ASICCHIPID(Program->target));
  Name[0] = toUpper(Name[0]);
  OS << "\"Name\": \"" << Name
     << (is64BitDevice(Program->target_attributes) ? "64b" : "")
     << (is64BitApplication(Program->target_attributes) ? "-app64" : "-app32");
  if (Program->ddl_data) {
    OS << "\",\n";
    DumpPavixCLMetadata(OS, *Program);
  } else {
    OS << "\"\n";
  }
  OS << "  }\n}\n";
  return Text;
}

void writeReport(const _cl_compiler_program &Program, std::string &Text) {
  // Describes the error in the report, for tools that store programs.
  const auto Finding = [&] {
    Text = "== Damaged program ==\n";
    Text += sys::Exceptions::get_currthrd_SETJMP_reason();
    Text += '\n';
  };
  sys::runRecoverable([&] { Text = writeMetadataFileToString(&Program); },
                      Finding);
  raw_string_ostream OS(Text);
  OS << "\n== Disassembled machine code ==\n";
  if (Program.obj_buffer) {
    OS << dumpOBJToASM(*Program.obj_buffer, Program.target);
    clang::profile_shader_instructions(getObjectBytes(*Program.obj_buffer))
        .print(OS);
  }
}
