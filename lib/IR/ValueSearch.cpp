//===- ValueSearch.cpp - Search operands and users without repetition -----===//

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
                          unsigned Max) {
  Values Found;
  Found.insert(&V);
  for (unsigned N = 0; N != Found.size(); ++N) {
    const Verdict Result = Judge(*Found[N]);
    if (Result == Verdict::Refused || Found.size() > Max)
      return false;
    if (Result == Verdict::Open)
      for (const Use &Operand : cast<User>(Found[N])->operands())
        Found.insert(Operand);
  }
  return true;
}

bool KGPU::acceptsUses(const Value &V, function_ref<Verdict(const Use &)> Judge,
                       unsigned Max) {
  Values Found;
  Found.insert(&V);
  for (unsigned N = 0; N != Found.size(); ++N)
    for (const Use &U : Found[N]->uses()) {
      const Verdict Result = Judge(U);
      if (Result == Verdict::Refused || Found.size() > Max)
        return false;
      if (Result == Verdict::Open)
        Found.insert(U.getUser());
    }
  return true;
}

Optional<SmallVector<Value *, 4>> KGPU::getParts(Value &Whole, Splitter Split) {
  constexpr unsigned MaxVisited = 32;
  SmallPtrSet<const Value *, MaxVisited> Visited;
  SmallVector<Value *, 4> Open = {&Whole}, Parts;
  while (!Open.empty()) {
    Value *V = Open.pop_back_val(), *A, *B;
    if (!Visited.insert(V).second)
      continue;
    if (Visited.size() == MaxVisited)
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
