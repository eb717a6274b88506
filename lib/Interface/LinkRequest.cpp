//===- LinkRequest.cpp - Compiled handles to a program or library
//----------===//

#include "Interface/BasicCompilation.h"
#include "Support/Recovery.h"

using namespace clang;

HandlePtr BasicCompilation::link() {
  KCLC_UNREACHABLE("Linking is not available");
}
