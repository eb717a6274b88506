//===- ValueSearch.cpp - Searches that look at each value once ------------===//

#include "IR/ValueSearch.h"
#include "llvm/ADT/SetVector.h"
#include "llvm/IR/User.h"

using namespace llvm;
using KGPU::Verdict;

using Values = SmallSetVector<const Value *, 16>;

bool KGPU::acceptsSources(const Value &V,
                          function_ref<Verdict(const Value &)> Judge,
                          unsigned Most) {
  Values Found;
  Found.insert(&V);
  for (unsigned N = 0; N != Found.size(); ++N) {
    const Verdict Said = Judge(*Found[N]);
    if (Said == Verdict::Refused || Found.size() > Most)
      return false;
    if (Said == Verdict::Open)
      for (const Use &Operand : cast<User>(Found[N])->operands())
        Found.insert(Operand);
  }
  return true;
}

bool KGPU::acceptsReaders(const Value &V,
                          function_ref<Verdict(const Use &)> Judge,
                          unsigned Most) {
  Values Found;
  Found.insert(&V);
  for (unsigned N = 0; N != Found.size(); ++N)
    for (const Use &U : Found[N]->uses()) {
      const Verdict Said = Judge(U);
      if (Said == Verdict::Refused || Found.size() > Most)
        return false;
      if (Said == Verdict::Open)
        Found.insert(U.getUser());
    }
  return true;
}
