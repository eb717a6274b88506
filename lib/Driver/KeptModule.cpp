//===- KeptModule.cpp - Keep a compiled module for the next link ----------===//

#include "Driver/KeptModule.h"
#include "Driver/UseOrder.h"
#include <atomic>

using namespace clang;
using namespace llvm;

void KeptModule::keep(std::unique_ptr<Module> M) {
  static std::atomic<uint64_t> LastNumber{0};
  orderUses(*M);
  Compiled = std::move(M);
  Number = ++LastNumber;
}

void KeptModule::keepContext(std::unique_ptr<KContext> C) {
  if (Compiled && &Compiled->getContext() == C.get())
    Context = std::move(C);
}

void KeptModule::reset() {
  Compiled.reset();
  Context.reset();
}

std::unique_ptr<Module> KeptModule::take(uint64_t RequestedNumber,
                                         std::unique_ptr<KContext> &C) {
  if (!RequestedNumber || getNumber() != RequestedNumber)
    return nullptr;
  C = std::move(Context);
  return std::move(Compiled);
}
