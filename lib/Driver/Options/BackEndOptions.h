//===- BackEndOptions.h - Numbered options of the back end ------*- C++ -*-===//
//
// kclc/back_end.h defines the numbers for callers. All switches are accepted,
// but most only have an effect if they have a row in
// CodeGen/State/BackEndSwitches.def or a rule in CompileOptionDerivation.cpp.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_DRIVER_OPTIONS_BACKENDOPTIONS_H
#define KCLC_DRIVER_OPTIONS_BACKENDOPTIONS_H

#include "kclc/back_end.h"
#include <array>
#include <cstdint>
#include <string>

namespace llvm {
class raw_ostream;

class BackEndOptions {
public:
  BackEndOptions();
  /// Returns the defaults for kernels on the current chip.
  static BackEndOptions forKernels();

  /// Sets an option as specified in kclc/back_end.h.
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

#endif // KCLC_DRIVER_OPTIONS_BACKENDOPTIONS_H
