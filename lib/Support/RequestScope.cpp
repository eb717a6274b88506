//===- RequestScope.cpp - What a request takes from the process -----------===//

#include "Support/RequestScope.h"
#include "Support/FaultHandler.h"
#include "Support/RequestHeap.h"

using namespace llvm;

const size_t sys::RequestScopeSize = sizeof(FaultHandler);

bool sys::runInRequestScope(const RequestStack &Stack,
                            function_ref<void()> Work) {
  const SignalsLater Later;
  Optional<RequestHeapScope> Heap;
  Optional<FaultHandler> Handler;
  Heap.emplace();
  Handler.emplace(Later);
  PresentStack = Stack;
  const auto GiveBack = [&] {
    PresentStack = {};
    Handler.reset();
    Heap.reset();
  };
  Later.allowDuring(Handler->getBlocked(), Work, GiveBack);
  const bool IsOutgrown = PresentStack.IsOutgrown;
  GiveBack();
  return !IsOutgrown;
}

void sys::runWithRequestHeap(function_ref<void()> Work) {
  const SignalsLater Later;
  Optional<RequestHeapScope> Heap;
  Heap.emplace();
  Later.allowDuring(Later.getBlockedBefore(), Work, [&] { Heap.reset(); });
}
