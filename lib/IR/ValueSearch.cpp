//===- ValueSearch.cpp - Searches that look at each value once ------------===//

#include "IR/ValueSearch.h"
#include "llvm/ADT/SetVector.h"
#include "llvm/ADT/SmallPtrSet.h"
#include "llvm/IR/PatternMatch.h"
#include "llvm/IR/User.h"

using namespace llvm;
using namespace llvm::PatternMatch;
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

Optional<SmallVector<Value *, 4>> KGPU::getParts(Value &Whole, Splitter Split) {
  constexpr unsigned MostSeen = 32;
  SmallPtrSet<const Value *, MostSeen> Seen;
  SmallVector<Value *, 4> Open = {&Whole}, Parts;
  while (!Open.empty()) {
    Value *V = Open.pop_back_val(), *A, *B;
    if (!Seen.insert(V).second)
      continue;
    if (Seen.size() == MostSeen)
      return None;
    if (Split(V, A, B))
      Open.append({B, A});
    else
      Parts.push_back(V);
  }
  return Parts;
}

bool KGPU::splitAnd(Value *V, Value *&A, Value *&B) {
  return match(V, m_LogicalAnd(m_Value(A), m_Value(B)));
}

bool KGPU::splitOr(Value *V, Value *&A, Value *&B) {
  return match(V, m_LogicalOr(m_Value(A), m_Value(B)));
}
