//===- BackEndOptions.cpp - Numbered options of the back end --------------===//

#include "Driver/Options/BackEndOptions.h"
#include "Chip/TargetFeatures.h"
#include "llvm/Support/raw_ostream.h"

using namespace llvm;

BackEndOptions::BackEndOptions() : Log(&errs()) {
  for (unsigned Switch :
       {OPT_UNDEF_INIT, OPT_POST_RA_COMBINER, OPT_CB_CACHING,
        OPT_PRIVATE_MEM_LAYOUT_ALT, OPT_DISABLE_RESERVE_HALF_REGISTER})
    Values[Switch] = true;
  Values[OPT_FILE_TYPE] = 1;
  Values[OPT_BINDLESS_MODE] = -1;
}

BackEndOptions BackEndOptions::forKernels() {
  BackEndOptions Options;
  // Some of these only have an effect on chips with a certain feature.
  for (unsigned Switch : {OPT_FLAG_42, OPT_PREAMBLE, OPT_ALIAS_TP, OPT_FLAG_45,
                          OPT_SIGNED_IMM_IN_ALU3, OPT_LDST_SIGN_EXTEND,
                          OPT_FLAG_110, OPT_FLAG_114, OPT_FLAG_117})
    Options[Switch] = true;
  Options[OPT_SINGLE_POOL_MODE] = 3;
  Options[OPT_BINDLESS_MODE] =
      getTargetFeatureFlag(KF_BINDLESS_DEFAULT) ? 6 : -1;
  Options[OPT_MIXED_PRECISION_MAD32] =
      getTargetFeatureFlag(KF_MIXED_MAD_DEFAULT);
  return Options;
}

bool BackEndOptions::SetOption(uint32_t Type, const void *Value) {
  switch (Type) {
  case OPT_NONE:
  case OPT_COMPILER_CONFIG:
  case OPT_RESERVED_16:
    return true;
  case OPT_LOG_STREAM:
    Log =
        Value
            ? const_cast<raw_ostream *>(static_cast<const raw_ostream *>(Value))
            : &errs();
    return Value;
  }
  if (!Value)
    return false;
  switch (Type) {
  case OPT_TARGET:
    Target = static_cast<const char *>(Value);
    return true;
  case OPT_TARGET_FEATURES:
    TargetFeatures = static_cast<const char *>(Value);
    return true;
  case OPT_RELOC_MODEL:
  case OPT_CHIP_ID:
  case OPT_OPT_LEVEL:
  case OPT_FILE_TYPE:
  case OPT_SHADER_PROFILING:
  case OPT_VALUE_77:
  case OPT_VALUE_87:
  case OPT_REGISTER_FOOTPRINT:
  case OPT_REGISTER_FOOTPRINT_HINT:
  case OPT_SINGLE_POOL_MODE:
  case OPT_VALUE_104:
  case OPT_RESERVED_105:
  case OPT_BINDLESS_MODE:
  case OPT_VALUE_119:
  case OPT_SCHED_RULE:
    Values[Type] = *static_cast<const int32_t *>(Value);
    return true;
  default:
    if (Type >= OPT_COUNT)
      return false;
    // Callers in C may use any non-zero value for true.
    Values[Type] = *static_cast<const uint8_t *>(Value) != 0;
    return true;
  }
}
