//===- Switches.h - Named options that take on and off ----------*- C++ -*-===//
//
// Named options change the way to a result, never the result.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_TEST_SWITCHES_H
#define KCLC_TEST_SWITCHES_H

#include <string>

constexpr unsigned SwitchGroups = 12;

/// Some of them, turned on or off, as a link takes them behind -llvm. So many
/// seeds in a row try all. Each \p Order puts others together.
std::string chooseSwitches(unsigned Seed, const std::string &Order);

#endif // KCLC_TEST_SWITCHES_H
