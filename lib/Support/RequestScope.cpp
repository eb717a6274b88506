//===- RequestScope.cpp - What a request takes from the process -----------===//

#include "Support/RequestScope.h"
#include "Support/FaultHandler.h"
#include "Support/RequestHeap.h"

using namespace llvm;

const size_t sys::RequestScopeSize = sizeof(FaultHandler);

bool sys::runInRequestScope(const RequestStack &Stack,
                            function_ref<void()> Work) {
  const RequestHeapScope Heap;
  const SignalsLater Later;
  Optional<FaultHandler> Handler;
  Handler.emplace(Later);
  PresentStack = Stack;
  const auto GiveBack = [&] {
    PresentStack = {};
    Handler.reset();
  };
  Later.allowDuring(Handler->getBlocked(), Work, GiveBack);
  const bool IsOutgrown = PresentStack.IsOutgrown;
  GiveBack();
  return !IsOutgrown;
}
