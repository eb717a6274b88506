//===- BackEndOptions.h - The numbered options of the back end --*- C++ -*-===//
//
// Whoever calls the back end through its table (BackEndTable.h) knows an option
// by its number alone, so the numbers never change. Options without a name here
// have none; CodeGen/State/CompileOptions.h says what each of them does.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_DRIVER_BACKENDOPTIONS_H
#define KCLC_DRIVER_BACKENDOPTIONS_H

#include "llvm/ADT/StringRef.h"
#include <array>
#include <string>

namespace llvm {
class raw_ostream;

enum OptionType : uint32_t {
  OPT_NONE = 0,            ///< Accepted, without effect.
  OPT_TARGET = 1,          ///< Text: "kgpu" or "kgpu_64".
  OPT_TARGET_FEATURES = 2, ///< Text.
  OPT_RELOC_MODEL = 3,
  OPT_CHIP_ID = 4,
  OPT_INTERPRET_OBJECT = 5, ///< Run the object and report "PASSED".
  OPT_VERIFY_ONLY = 6,      ///< Make no machine code.
  OPT_FORCE_IR_PHASE = 7,   ///< Prepare the IR even then.
  OPT_OPT_LEVEL = 8,        ///< 0 to 3.
  OPT_LOG_STREAM = 9,       ///< A stream for all messages; not owned.
  OPT_FILE_TYPE = 10,       ///< 0 assembly text, 1 program object.
  OPT_UNDEF_INIT = 11,
  OPT_QUIET_PASSED = 14,
  OPT_RESERVED_16 = 16, ///< A pointer that nothing reads.
  OPT_SAFE_MODE_LATENCY = 17,
  OPT_DISABLE_SCHEDULER = 18,
  OPT_LM_SPILL = 19,
  OPT_PRE_RA_COMBINER = 20,
  OPT_POST_RA_COMBINER = 21,
  OPT_CB_CACHING = 22,
  OPT_SINGLE_POOL = 29,
  OPT_MK4_REGFILE_LAYOUT = 30,
  OPT_SINGLE_POOL_AUX = 31,
  OPT_PREAMBLE = 34,
  OPT_ALIAS_TP = 44,
  OPT_FLAG_45 = 45,
  OPT_FLAG_49 = 49,
  OPT_FLAG_50 = 50,
  OPT_FLAG_51 = 51,
  OPT_SIGNED_IMM_IN_ALU3 = 55,
  OPT_LDST_SIGN_EXTEND = 57,
  OPT_MIXED_PRECISION_MAD32 = 58,
  OPT_SHADER_PROFILING = 60,
  OPT_VALUE_77 = 77,
  OPT_VALUE_87 = 87,
  OPT_PRIVATE_MEM_LAYOUT = 88,
  OPT_PRIVATE_MEM_LAYOUT_ALT = 89,
  OPT_COMPILER_CONFIG = 92, ///< Text that nothing reads.
  OPT_UNSAFE_FP_MATH = 93,
  OPT_REGISTER_FOOTPRINT = 95, ///< In registers; 0 for no limit, else from 8.
  OPT_REGISTER_FOOTPRINT_HINT = 96,
  OPT_READONLY_LOAD_VEC = 97,
  OPT_DEBUG_INFO = 98,
  OPT_SINGLE_POOL_MODE = 103, ///< 0 automatic, 1 on, 2 off, 3 always.
  OPT_VALUE_104 = 104,
  OPT_RESERVED_105 = 105,
  OPT_FORCE_I64_EMULATION = 108,
  OPT_FLAG_110 = 110,
  OPT_FLAG_114 = 114,
  OPT_BINDLESS_MODE = 116, ///< -1 for bound resources, 6 or 7.
  OPT_FLAG_117 = 117,
  OPT_DISABLE_RESERVE_HALF_REGISTER = 118,
  OPT_VALUE_119 = 119,
  OPT_FORCE_SINGLE_POOL = 120,
  OPT_AGGRESSIVE_COALESCING = 122,
  OPT_SCHED_RULE = 123,
  OPT_DISABLE_LSR = 124,
  OPT_COUNT = 125
};

class BackEndOptions {
public:
  BackEndOptions();

  /// Reads \p Value as the option's type wants it: a byte for a switch, an
  /// int32_t for a number, a std::string for a text, the stream itself. False,
  /// without effect, for an unknown number; false for a null stream, which
  /// stands for the standard error stream.
  bool SetOption(uint32_t Type, const void *Value);

  int32_t operator[](unsigned Type) const { return Values[Type]; }
  int32_t &operator[](unsigned Type) { return Values[Type]; }

  std::string Target;
  std::string TargetFeatures;
  raw_ostream *Log;

private:
  std::array<int32_t, OPT_COUNT> Values = {};
};

} // namespace llvm

#endif // KCLC_DRIVER_BACKENDOPTIONS_H
