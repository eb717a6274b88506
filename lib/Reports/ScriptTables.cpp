//===- ScriptTables.cpp - Print the tables of a compute script ------------===//

#include "Reports/ScriptTables.h"
#include "Support/Recovery.h"
#include "kclc/program.h"
#include "llvm/ADT/STLExtras.h"
#include "llvm/ADT/StringRef.h"
#include "llvm/Support/Endian.h"
#include "llvm/Support/raw_ostream.h"

using namespace llvm;

//===----------------------------------------------------------------------===//
// Tables
//===----------------------------------------------------------------------===//

/// Byte offsets in an entry of the table of globals.
enum GlobalField {
  RegisterNumber = 4,
  NumElements = 8,
  SourceSize = 12,
  DestinationSize = 16,
  Kind = 24,
  Access = 28,
  AllocationSize = 32,
  UserBits = 40, ///< Offset of the bit mask of functions that use the global.
  GlobalName = 44
};

static uint32_t read(const uint8_t *Entry, unsigned Offset) {
  return support::endian::read32le(Entry + Offset);
}

static SmallVector<const uint8_t *, 8> readTable(const uint8_t *Table) {
  SmallVector<const uint8_t *, 8> Entries;
  const uint8_t *Entry = Table + 8;
  for (uint32_t NumRemaining = read(Table, 4); NumRemaining; --NumRemaining) {
    Entries.push_back(Entry);
    Entry += read(Entry, 0);
  }
  return Entries;
}

ScriptTables::ScriptTables(const _cl_compiler_rs_globals *Tables)
    : HasFunctions(Tables && Tables->functions),
      HasGlobals(Tables && Tables->globals) {
  if (HasFunctions)
    Functions = readTable(Tables->functions);
  if (HasGlobals)
    Globals = readTable(Tables->globals);
}

static StringRef getFunctionName(const uint8_t *Function) {
  return {reinterpret_cast<const char *>(Function) + 8, read(Function, 4)};
}

static const char *getGlobalName(const uint8_t *Global) {
  return reinterpret_cast<const char *>(Global) + GlobalName;
}

//===----------------------------------------------------------------------===//
// Program
//===----------------------------------------------------------------------===//

void ScriptTables::print(raw_ostream &OS) const {
  if (HasFunctions) {
    OS << ",\n  \"Invokable functions which access outside global memory\" :\n"
          "   \"";
    interleave(
        Functions, OS, [&](const uint8_t *F) { OS << getFunctionName(F); },
        " , ");
    OS << '"';
  }
  if (!HasGlobals)
    return;
  if (!Functions.empty())
    OS << ",\n  \"Globals accessed by Renderscript Invokable functions\": {\n";
  for (const uint8_t *Global : Globals) {
    const uint8_t *Bits = Global + read(Global, UserBits);
    SmallVector<StringRef, 8> Users;
    for (unsigned I = 0; I < Functions.size(); ++I)
      if (read(Bits, I / 32 * 4) >> I % 32 & 1)
        Users.push_back(getFunctionName(Functions[I]));
    if (!Users.empty()) {
      OS << "   \"" << getGlobalName(Global) << "\" :\"";
      for (const StringRef &User : Users)
        OS << User << (&User == &Users.back() || User.empty() ? "" : ",");
      OS << '"' << (Global == Globals.back() ? "" : ",");
    }
    OS << '\n';
  }
  if (!Functions.empty())
    OS << '}';
}

//===----------------------------------------------------------------------===//
// Kernels
//===----------------------------------------------------------------------===//

void ScriptTables::printLaunch(raw_ostream &OS,
                               const _cl_compiler_rs_kernel_info &Info,
                               uint32_t NumArgs) {
  const auto Print = [&](const char *Key, int64_t Value) {
    OS << ",\n      \"" << Key << "\": \"" << Value << '"';
  };
  if (Info.flags & CL_COMPILER_SCRIPT_UNSAFE_WRITE)
    OS << ",\n      \"attr\": \"unsafe write\"";
  if (Info.flags & CL_COMPILER_SCRIPT_OUTSIDE_ACCESS)
    OS << ",\n      \"attr\": \"outside global memory access\"";
  for (uint32_t I = 0; I < Info.num_inputs; ++I) {
    Print("rs_input_arg", Info.first_input + 3 * I);
    Print("rs_input_stride_arg", Info.first_input_stride + 3 * I);
    Print("rs_input_elementSize_arg", Info.first_input_element_size + 3 * I);
  }
  if (Info.output < NumArgs) {
    Print("rs_output_arg", Info.output);
    Print("rs_output_stride_arg", Info.output_stride);
    Print("rs_output_elementSize_arg", Info.output_element_size);
  }
  if (Info.user_data < NumArgs)
    Print("rs_user_arg", Info.user_data);
  if (Info.z_offset < NumArgs)
    Print("rs_z_offset_arg", Info.z_offset);
  if (Info.random_seed < NumArgs)
    Print("rs_rand_seed_arg", Info.random_seed);
  if (Info.parent_kernel >= 0) {
    Print("parent kernel", Info.parent_kernel);
    Print("kernel expansion size", Info.expansion_size);
  }
}

/// Indexed by the kind minus 1.
static constexpr const char *KindTexts[] = {
    " PASS_BY_VALUE | tex_id",
    " PASS_BY_VALUE | tex_unorm_id",
    " PASS_BY_VALUE | sam_id",
    " PASS_BY_VALUE | dim_x",
    " PASS_BY_VALUE | dim_y",
    " PASS_BY_VALUE | dim_z",
    " PASS_BY_VALUE | dim_lod",
    " PASS_BY_VALUE | dim_faces",
    " PASS_BY_VALUE | element_size",
    " PASS_BY_VALUE | stride",
    " PASS_BY_VALUE | malloc_ptr",
    " PASS_BY_VALUE | drv_texture",
    " PASS_BY_VALUE | alloc_drv",
    " PASS_BY_VALUE | lod",
    " PASS_BY_VALUE | lod_size",
    " PASS_BY_VALUE | lod_dim_x",
    " PASS_BY_VALUE | yuv",
    " PASS_BY_VALUE | yuv_shift",
    " PASS_BY_VALUE | yuv_step",
    " PASS_BY_VALUE | lod2_malloc_val",
    " PASS_BY_VALUE | lod2_stride_val",
    " PASS_BY_VALUE | lod3_malloc_val",
    " PASS_BY_VALUE | lod3_stride_val",
    " PASS_BY_VALUE | LITERAL_CONSTANT",
    " PASS_BY_REF",
    " PASS_BY_REF | rs_allocation",
    " PASS_BY_VALUE | rs_allocation",
};
static constexpr const char *AccessTexts[] = {" | read_only", " | write_only",
                                              " | read_write"};

void ScriptTables::printGlobal(raw_ostream &OS, const uint8_t *Global) const {
  const uint32_t KindIndex = read(Global, Kind) - 1,
                 AccessIndex = read(Global, Access);
  OS << ",\n       \"" << getGlobalName(Global) << "  (attr\":\""
     << (KindIndex < array_lengthof(KindTexts) ? KindTexts[KindIndex]
                                               : " PASS_BY_VALUE")
     << (AccessIndex < array_lengthof(AccessTexts) ? AccessTexts[AccessIndex]
                                                   : "")
     << ")\",\n         \"Reg\"       :  \"c" << read(Global, RegisterNumber)
     << "\",\n         \"#Elements\" :  \"" << read(Global, NumElements)
     << "\",\n         \"Src Size\"  :  \"" << read(Global, SourceSize)
     << " bytes\",\n         \"Dst Size\"  :  \""
     << read(Global, DestinationSize)
     << " bytes\",\n         \"Alloc Size\"  :  \""
     << read(Global, AllocationSize) << " bytes\"";
}

void ScriptTables::printAccesses(raw_ostream &OS,
                                 ArrayRef<uint32_t> Words) const {
  KCLC_ASSERT(HasGlobals && "Empty RS global var list");
  OS << ",\n   \"Access Globals:\" {\n";
  for (const uint32_t &Word : Words) {
    const size_t First = 32 * (&Word - Words.data());
    for (size_t I = First; I < std::min(First + 32, Globals.size()); ++I)
      if (Word >> (I - First) & 1)
        printGlobal(OS, Globals[I]);
    OS << "\n}" << (&Word == &Words.back() ? "" : ",");
  }
}
