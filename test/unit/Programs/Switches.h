//===- Switches.h - Random values for boolean named options -----*- C++ -*-===//
//
// Programs have to compute the same results with any combination of these
// options.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_TEST_SWITCHES_H
#define KCLC_TEST_SWITCHES_H

#include <string>

constexpr unsigned SwitchGroups = 12;

/// Returns some of the boolean options with random values, as for a link after
/// -llvm. SwitchGroups consecutive seeds cover all options. \p Order determines
/// which options are combined.
std::string chooseSwitches(unsigned Seed, const std::string &Order);

#endif // KCLC_TEST_SWITCHES_H
